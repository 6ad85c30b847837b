import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { NS } from '@/core/namespaces'
import { dateByLeaving, placeByConfirmation } from '@/core/places/ownPlaces'
import type { ChatMessage } from '@/core/session/chatMessage'
import { nextTask } from '@/core/nextTask'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith, timeOfNew } from '@/core/session/storedMessages'
import { tries } from '@/core/testing/tries'
import { catchUpArchive } from '@/xmpp/archive/archiveCatchUp'
import { ensureChatHistoryLoaded, loadOlderChatHistory } from '@/xmpp/archive/chatHistoryPages'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { AT_ONCE } from '@/xmpp/outbox/outboxItems'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { ownMessageRecord } from '@/xmpp/sending/ownMessages'
import { plugMessaging, plugTexts, sealed } from '@/xmpp/testing/messaging'
import { simulateService } from '@/xmpp/testing/simulatedService'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const vera = 'vera@kavinta.test'
const STEPS = 70
const BURST = 50
const CLOSED = 'closed'

/** What a day of this device is like: shares of its moments, and its clock. */
interface Day {
  /** By how many ms the clock is ahead of the server's. */
  skew?: number
  /** The connection breaks, or comes back. */
  cuts?: number
  /** The page is busy, and lets stanzas wait. */
  busy?: number
  /** Many messages come at once. */
  bursts?: number
  /** Vera writes too, in her own chat. */
  vera?: number
  /** Messages open one after the other, but not in the order in which they came. */
  slowKeys?: boolean
  /** The program is ended and started again; its history stays. */
  restarts?: number
  /** That history is one of an earlier version, where messages had no places. */
  upgrade?: boolean
  /** Own messages whose confirmation is lost leave once more. Of some only the later copy opens here. */
  repeats?: number
  /** What a broken connection lost comes again later, after newer messages, before the archive is read. */
  resent?: number
  /** The connection stands still for some seconds as an own message leaves; others' messages are there first. */
  frozen?: number
}

const days: Record<string, Day> = {
  'a calm one': {},
  'a busy page': { busy: 0.6, bursts: 0.08 },
  'a line that breaks': { cuts: 0.08, busy: 0.6, vera: 0.5 },
  'a line that breaks, with a fast clock': { cuts: 0.08, skew: 30_000 },
  'a line that breaks, with a slow clock': { cuts: 0.08, skew: -30_000 },
  'a line that breaks, with a clock that is half a second slow': { cuts: 0.08, skew: -500, vera: 0.5 },
  'keys that open in any order': { slowKeys: true, bursts: 0.06, skew: 30_000 },
  'restarts on a busy page': { restarts: 0.05, cuts: 0.05, busy: 0.6, bursts: 0.06, vera: 0.5 },
  'a history without places': { restarts: 0.05, upgrade: true },
  'texts that leave twice': { repeats: 0.2, cuts: 0.08 },
  'texts that come late after a break': { cuts: 0.1, bursts: 0.15, resent: 0.3, restarts: 0.02 },
  'a line that stands still': { frozen: 0.4, busy: 0.3 },
  'a line that stands still, with keys that open in any order': { frozen: 0.4, slowKeys: true, cuts: 0.05 },
  'all of it': { skew: -7000, cuts: 0.06, busy: 0.3, slowKeys: true, restarts: 0.03, repeats: 0.1, vera: 0.3 },
}

const session = () => useSession.getState()

/** Earlier versions put messages in order by their times. */
function forgetPlaces(chats: ChatMessage[][]): void {
  for (const chat of chats)
    for (const [n, message] of chat.entries()) {
      message.ts = Math.max(message.ts, (chat[n - 1]?.ts ?? 0) + 1)
      delete message.place
    }
}

/** How long a message takes to open, in turns of the program. */
let turnsToOpen = () => 0

/** Lives through a day; answers what stood in a wrong order whenever nothing was under way. */
async function live(day: Day, seed: number): Promise<string[]> {
  const { cuts = 0, busy = 0, bursts = 0.03, restarts = 0, repeats = 0 } = day
  const service = simulateService(anna, day.skew ?? 0, seed)
  const { chance, below, pass } = service
  const wrong: string[] = []
  let connected = true
  let count = 0
  let arriving: Element[] = []
  let lost: Element[] = []
  const waiting: string[] = []

  const textOf = (from: string, id: string) =>
    xml('message', { type: 'chat', from: `${from}/x`, to: from === anna ? boris : anna, id }, ...sealed(id))
  const hearFrom = (from: string) => {
    const id = `m${++count}`
    const place = service.keep(textOf(from, id))
    const live = xml('message', textOf(from, id).attrs, ...sealed(id), stanzaId(place))
    if (connected) arriving.push(live)
    else if (chance(day.resent ?? 0)) lost.push(live)
  }
  const stanzaId = (id: string) => xml('stanza-id', { xmlns: NS.SID, by: anna, id })
  const hear = () => {
    hearFrom(boris)
    if (chance(day.vera ?? 0)) hearFrom(vera)
  }
  const takeArriving = async () => {
    const opening: Promise<void>[] = []
    turnsToOpen = () => (day.slowKeys ? below(12) : 0)
    for (const stanza of arriving.splice(0)) {
      pass(below(15))
      opening.push(handleChatMessage(stanza))
      if (!day.slowKeys) await opening.at(-1)
    }
    await Promise.all(opening)
    turnsToOpen = () => 0
  }
  const write = () => {
    const id = `own${++count}`
    const item = { id, to: boris, body: id, ts: timeOfNew(boris), state: AT_ONCE, attempts: 0 }
    session().addMessage(ownMessageRecord(anna, item, 'sending'))
    waiting.push(id)
  }
  const send = async (id: string) => {
    dateByLeaving(id, boris)
    pass(below(30))
    if (chance(day.frozen ?? 0))
      for (let left = below(4); left > 0; left--) {
        pass(below(5000))
        hear()
      }
    const first = service.keep(textOf(anna, id))
    pass(below(30))
    const isRepeated = chance(repeats)
    if (isRepeated) {
      if (chance(0.5))
        service.archive.messages[Number(first)] = xml('message', textOf(anna, id).attrs, ...sealed(CLOSED))
      pass(below(30_000))
      if (chance(0.5)) hear()
      await takeArriving()
      service.keep(textOf(anna, id))
    }
    const taken = takeArriving()
    if (!day.slowKeys) await taken
    if (!isRepeated) placeByConfirmation(id, boris)
    session().patchOwnMessage(id, { receipt: 'sent', encrypted: true })
    await taken
  }
  const sendAll = async () => {
    for (const id of waiting.splice(0)) await send(id)
  }
  const connect = async () => {
    connected = true
    service.tellTime()
    if (lost.length) {
      for (let left = below(4); left > 0; left--) hear()
      arriving.push(...lost.splice(0))
      await takeArriving()
    }
    const caughtUp = catchUpArchive()
    if (chance(0.5)) hear()
    await caughtUp
  }
  const rest = async () => {
    if (!connected) await connect()
    await takeArriving()
    await sendAll()
    await takeArriving()
  }
  const look = (when: string) => {
    const rows = service.misplaced(messagesWith(boris).map(({ id }) => id))
    if (rows) wrong.push(`seed ${seed}, ${when}: ${rows}`)
  }
  const restart = async () => {
    const stored = JSON.parse(JSON.stringify(session().messages)) as Record<string, ChatMessage[]>
    session().reset()
    forgetAccountValues()
    session().setOnline(`${anna}/1`)
    if (isOldHistory) forgetPlaces(Object.values(stored))
    isOldHistory = false
    useSession.setState({ messages: stored })
    await connect()
    await takeArriving()
  }

  const opensAt = below(STEPS)
  let isOldHistory = day.upgrade
  let isBusy = false
  for (let step = 0; step < STEPS; step++) {
    pass(chance(0.1) ? below(20_000) : below(400))
    if (chance(0.1)) isBusy = chance(busy)
    if (chance(cuts)) {
      if (connected) [connected, arriving] = [false, []]
      else await connect()
    }
    if (!isBusy) await takeArriving()
    if (!isBusy && chance(0.4)) {
      write()
      if (chance(0.2)) hear()
      if (connected && chance(0.9)) await sendAll()
    } else
      for (let left = chance(bursts) ? BURST : 1; left > 0; left--) {
        pass(below(60))
        hear()
      }
    if (!isBusy) await takeArriving()
    if (chance(restarts)) {
      await rest()
      await restart()
      look(`step ${step}, restarted`)
    }
    if (step === opensAt) {
      await rest()
      look(`step ${step}, closed`)
      await ensureChatHistoryLoaded(boris)
      look(`step ${step}, opened`)
    } else if (step > opensAt && chance(0.08)) {
      await rest()
      look(`step ${step}`)
      await loadOlderChatHistory(boris)
      look(`step ${step}, scrolled`)
    }
  }
  await rest()
  look('in the end')
  await ensureChatHistoryLoaded(boris)
  while (await loadOlderChatHistory(boris));
  look('all read')
  const missing = service.archive.messages.filter(({ attrs }) => !attrs.from!.startsWith(vera)).length
  if (repeats === 0 && messagesWith(boris).length !== missing) wrong.push(`seed ${seed}: ${missing} texts were sent`)
  return wrong
}

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] })
  plugMessaging()
  plugTexts(async (message) => {
    for (let left = turnsToOpen(); left > 0; left--) await nextTask()
    const text = message.getChild('encrypted')?.getChildText('payload')
    return text === undefined || text === CLOSED ? null : text
  })
})
afterEach(() => void vi.useRealTimers())

test.each(Object.entries(days))('a chat keeps the order of its archive through %s', async (_name, day) => {
  const { numRuns, seed } = tries(2)
  for (let run = 0; run < numRuns; run++) expect(await live(day, seed + run)).toEqual([])
})
