import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { nextTask } from '@/core/nextTask'
import { dateByLeaving } from '@/core/places/ownPlaces'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith, timeOfNew } from '@/core/session/storedMessages'
import { tries } from '@/core/testing/tries'
import { ensureChatHistoryLoaded, loadOlderChatHistory } from '@/xmpp/archive/chatHistoryPages'
import { expectRoomHistory, readMissedRoomMessages } from '@/xmpp/archive/roomCatchUp'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { AT_ONCE } from '@/xmpp/outbox/outboxItems'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { mucHistorySinceIso } from '@/xmpp/rooms/joinRoom'
import { ownMessageRecord } from '@/xmpp/sending/ownMessages'
import { plugMessaging, sealed } from '@/xmpp/testing/messaging'
import { simulateService } from '@/xmpp/testing/simulatedService'

const anna = 'anna@kavinta.test'
const room = 'club@groups.kavinta.test'
const STEPS = 150
const REPLAYED = 20
const REPEATED = 30

const session = () => useSession.getState()

/** Lives through a day in a group; answers what stood in a wrong order whenever nothing was under way. */
async function live(skew: number, seed: number): Promise<string[]> {
  const service = simulateService(anna, skew, seed)
  const { archive, chance, below, pass } = service
  const wrong: string[] = []
  let connected = true
  let count = 0
  let arriving: Element[] = []
  const waiting: string[] = []
  let missed = Promise.resolve()

  session().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  for (const nick of ['boris', 'carol', 'anna']) session().setMucOccupant(room, nick, true, `${nick}@kavinta.test/x`)

  const textOf = (from: string, id: string, ...more: Element[]) =>
    xml('message', { type: 'groupchat', from, to: anna, id }, ...sealed(id), ...more)
  const isText = (message: Element) => message.getChild('encrypted') !== undefined
  const stanzaId = (id: string) => xml('stanza-id', { xmlns: NS.SID, by: room, id })
  const say = (nick: string, id: string) => {
    const from = `${room}/${nick}`
    const place = service.keep(textOf(from, id))
    // Now and then marks alone fill a page of the archive.
    for (let left = chance(0.02) ? 60 : below(2); left > 0; left--) {
      const mark = xml('displayed', { xmlns: NS.CHAT_MARKERS, id })
      service.keep(xml('message', { type: 'groupchat', from: `${room}/carol`, to: anna, id: `mark${place}` }, mark))
    }
    if (connected) arriving.push(textOf(from, id, stanzaId(place)))
  }
  const hear = () => say(chance(0.5) ? 'boris' : 'carol', `m${++count}`)
  /** Carol's program doubts what arrived when her connection was cut, and sends all of it once more. */
  const repeat = () => {
    const texts = archive.messages.filter((message) => message.attrs.from === `${room}/carol` && isText(message))
    for (const id of new Set(texts.slice(-REPEATED).map(({ attrs }) => attrs.id!))) say('carol', id)
  }
  const takeArriving = async () => {
    for (const stanza of arriving.splice(0)) {
      pass(below(10))
      await handleChatMessage(stanza)
    }
  }
  const write = () => {
    const id = `own${++count}`
    const item = { id, to: room, body: id, ts: timeOfNew(room), state: AT_ONCE, attempts: 0 }
    session().addMessage(ownMessageRecord(anna, item, 'sending'))
    waiting.push(id)
  }
  const sendAll = () => {
    for (const id of waiting.splice(0)) {
      dateByLeaving(id, room)
      pass(below(30))
      for (let left = chance(0.1) ? 3 : 0; left > 0; left--) {
        pass(below(5000)) // the connection stands still, and others are there first
        hear()
      }
      say('anna', id)
      session().patchOwnMessage(id, { receipt: undefined, encrypted: true })
    }
  }
  /** Answers take a moment, in which the room goes on. */
  const newClient = () =>
    ({
      ...archive.client,
      iqCaller: {
        request: async (iq: Element) => {
          const answer = await archive.client.iqCaller.request(iq)
          for (let left = below(8); left > 0; left--) await nextTask()
          return answer
        },
      },
    }) as unknown as XmppClient
  const join = async () => {
    connected = true
    service.tellTime()
    session().setOnline(`${anna}/2`)
    setXmpp(newClient())
    if (chance(0.3)) {
      hear() // the room goes on sending to an address that it knows
      await takeArriving()
    }
    expectRoomHistory(room)
    const last = messagesWith(room).findLast(({ receipt }) => receipt !== 'sending' && receipt !== 'failed')?.ts ?? 0
    const since = Date.parse(mucHistorySinceIso(last) ?? '') || 0
    const texts = [...archive.messages.entries()].filter(
      ([place, message]) => isText(message) && service.timeOf(place) >= since,
    )
    for (const [place, { attrs }] of texts.slice(-REPLAYED)) {
      const delay = xml('delay', { xmlns: NS.DELAY, stamp: archive.stampOf(place) })
      arriving.push(textOf(attrs.from!, attrs.id!, stanzaId(String(place)), delay))
    }
    if (chance(0.8)) await takeArriving()
    missed = readMissedRoomMessages(room)
  }
  const rest = async () => {
    if (!connected) await join()
    await takeArriving()
    await missed
    sendAll()
    await takeArriving()
  }
  const look = (when: string) => {
    const rows = service.misplaced(messagesWith(room).map(({ id }) => id))
    if (rows) wrong.push(`seed ${seed}, ${when}: ${rows}`)
  }

  const opensAt = below(STEPS)
  for (let step = 0; step < STEPS; step++) {
    pass(chance(0.02) ? below(150_000) : chance(0.1) ? below(8000) : below(500))
    if (chance(0.06)) {
      if (connected) [connected, arriving] = [false, []]
      else {
        await join()
        await takeArriving() // no message leaves before the room has told who is there
      }
    }
    if (chance(0.35)) write()
    else hear()
    if (chance(0.02)) repeat()
    if (connected && chance(0.9)) sendAll()
    await takeArriving()
    if (step === opensAt) {
      await rest()
      look(`step ${step}, closed`)
      await ensureChatHistoryLoaded(room)
      look(`step ${step}, opened`)
    } else if (chance(0.06)) {
      await rest()
      look(`step ${step}`)
      if (step > opensAt) await loadOlderChatHistory(room)
      look(`step ${step}, scrolled`)
    }
  }
  await rest()
  look('in the end')
  await ensureChatHistoryLoaded(room)
  while (await loadOlderChatHistory(room));
  look('all read')
  if (messagesWith(room).length !== count) wrong.push(`seed ${seed}: ${messagesWith(room).length} of ${count} texts`)
  return wrong
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] })
  plugMessaging()
})
afterEach(() => void vi.useRealTimers())

test.each([
  ['right', 0],
  ['30 s fast', 30_000],
  ['30 s slow', -30_000],
])('a group keeps the order of its archive while the line breaks and the clock is %s', async (_name, skew) => {
  const { numRuns, seed } = tries(3)
  for (let run = 0; run < numRuns; run++) expect(await live(skew, seed + run)).toEqual([])
  expect(await live(skew, 81_041)).toEqual([]) // a page with texts that are here already by their second copies
})
