import fc from 'fast-check'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { noteServerTime, readClocks } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { tries } from '@/core/testing/tries'
import { catchUpArchive } from '@/xmpp/archive/archiveCatchUp'
import { ensureChatHistoryLoaded, loadOlderChatHistory } from '@/xmpp/archive/chatHistoryPages'
import { expectRoomHistory, readMissedRoomMessages } from '@/xmpp/archive/roomCatchUp'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import { initLocalHistory } from '@/xmpp/history/localHistory'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { lastRoomMessageTime, mucHistorySinceIso } from '@/xmpp/rooms/joinRoom'
import { ensureContact } from '@/xmpp/roster/roster'
import { resetAccountState } from '@/xmpp/session/accountReset'
import { fakeArchive } from '@/xmpp/testing/archive'
import { plugMessaging, sealed } from '@/xmpp/testing/messaging'

/*
 * Anna's texts come live, from two archives and from her disk, while lines break, her program ends and her server is set
 * back. Once all is quiet, both her chats must hold what the server has, and each text once. A life is a list of doings;
 * one that ends badly is told with the fewest that still do so.
 */

const boris = 'boris@kavinta.test'
const room = 'club@groups.kavinta.test'
/** So many messages a room repeats to whoever joins. */
const REPEATED = 20

const session = () => useSession.getState()

/** The archive of one chat, with the times of its server. */
function archiveBy(by: string, now: () => number) {
  const archive = fakeArchive()
  const times: number[] = []
  archive.stampOf = (place) => new Date(times[place]! - (times[place]! % 1000)).toISOString()
  return {
    ...archive,
    keep(message: Element): number {
      times.push(now())
      return archive.messages.push(message) - 1
    },
    /** As the server sends it on, or repeats it. */
    copy(place: number, isRepeated = false): Element {
      const { attrs, children } = archive.messages[place]!
      const delay = isRepeated && xml('delay', { xmlns: NS.DELAY, from: by, stamp: archive.stampOf(place) })
      return xml('message', attrs, ...children, xml('stanza-id', { xmlns: NS.SID, by, id: String(place) }), delay)
    },
    texts: (since = 0) =>
      archive.kept().filter((place) => archive.messages[place]!.getChild('encrypted') && times[place]! >= since),
  }
}

/** A shell that stores the chats. */
function shellWithDisk() {
  const disk = new Map<string, ChatMessage[]>()
  return {
    platform: 'win32',
    historyGetAll: () => Promise.resolve({ ok: true, chats: structuredClone(Object.fromEntries(disk)) }),
    historyPut: (_account: string, chat: string, list: ChatMessage[]) =>
      Promise.resolve({ ok: disk.set(chat, structuredClone(list)).has(chat) }),
    historyDelete: (_account: string, chat: string) => Promise.resolve({ ok: disk.delete(chat) }),
  }
}

let lives = 0

function beginLife({ isBrowser, isFast }: { isBrowser: boolean; isFast: boolean }) {
  const anna = `anna${++lives}@kavinta.test` // who finds nothing of a former life
  let ahead = isFast ? 3 * 3_600_000 : 0
  const serverTime = () => Date.now() + ahead
  const [own, group] = [archiveBy(anna, serverTime), archiveBy(room, serverTime)]
  const chats = { [boris]: own, [room]: group }
  const deleted = new Set<string>()
  let connected = false
  let count = 0
  if (isBrowser) delete window.tremzorchat
  else window.tremzorchat = shellWithDisk()

  async function say(inGroup: boolean) {
    const id = `m${++count}`
    const archive = inGroup ? group : own
    const attrs = inGroup ? { type: 'groupchat', from: `${room}/boris` } : { type: 'chat', from: `${boris}/x` }
    const place = archive.keep(xml('message', { ...attrs, to: anna, id }, ...sealed(id)))
    if (connected) await handleChatMessage(archive.copy(place))
    const mark = xml('displayed', { xmlns: NS.CHAT_MARKERS, id })
    if (inGroup && count % 3 === 0) archive.keep(xml('message', { ...attrs, to: anna, id: `read${id}` }, mark))
    vi.setSystemTime(Date.now() + 700)
  }

  function loseLine() {
    connected = false
    setXmpp(null)
  }

  /** The line breaks after so many answers. */
  async function connect(answers = Infinity) {
    if (connected) return
    connected = true
    let left = answers
    const request = (iq: Element) => {
      if (left-- <= 0) loseLine()
      if (!connected) return Promise.reject(new Error('Not connected'))
      return (iq.attrs.to === room ? group : own).client.iqCaller.request(iq)
    }
    setXmpp({ iqCaller: { request }, on() {}, removeListener() {} } as unknown as XmppClient)
    setLocalJid(`${anna}/1`)
    session().setOnline(`${anna}/1`)
    noteServerTime(serverTime(), readClocks())
    await catchUpArchive().catch(() => {})
    if (!connected) return
    ensureContact(room, { kind: 'group', mucNick: 'anna' })
    session().setMucOccupant(room, 'boris', true, `${boris}/x`)
    expectRoomHistory(room)
    const since = Date.parse(mucHistorySinceIso(lastRoomMessageTime(room)) ?? '') || 0
    for (const place of group.texts(since).slice(-REPEATED)) await handleChatMessage(group.copy(place, true))
    await readMissedRoomMessages(room)
  }

  async function restart() {
    loseLine()
    resetAccountState()
    session().reset()
    session().setConnecting(anna)
    await vi.advanceTimersByTimeAsync(10) // the disk is read
  }

  function deleteHere(chat: string, from: number) {
    const gone = messagesWith(chat).slice(from, from * 2)
    for (const { id } of gone) deleted.add(id)
    session().deleteMessagesLocal(chat, gone)
  }

  /** Reads what a browser shows whoever scrolls up. */
  async function scrollUp() {
    for (const chat of [boris, room]) {
      await ensureChatHistoryLoaded(chat)
      for (let pages = 0; pages < 200 && !contactOf(chat)?.mamComplete; pages++) await loadOlderChatHistory(chat)
    }
  }

  function faults(): string[] {
    return Object.entries(chats).flatMap(([chat, { messages, texts }]) => {
      const ids = messagesWith(chat).map(({ id }) => id)
      const there = new Set(ids)
      const kept = texts().map((place) => messages[place]!.attrs.id!)
      const found = {
        missing: kept.filter((id) => !there.has(id) && !deleted.has(id)),
        twice: ids.filter((id, n) => ids.indexOf(id) < n),
        'back again': ids.filter((id) => deleted.has(id)),
      }
      return Object.entries(found).flatMap(([fault, [first, ...others]]) =>
        first ? [`${chat}: ${first} and ${others.length} others ${fault}`] : [],
      )
    })
  }

  return {
    own,
    group,
    say,
    connect,
    loseLine,
    restart,
    deleteHere,
    scrollUp,
    faults,
    setClockRight: () => void (ahead = 0),
  }
}

/** What happens in a life. `n`: from 0 to 99. */
const doings = {
  async 'some texts'({ say }, n) {
    for (let left = n % 7; left >= 0; left--) await say(n % 2 === 0)
  },
  async 'texts of weeks without a line'({ say, loseLine }, n) {
    loseLine()
    for (let left = n * 15; left > 0; left--) await say(left % 5 > 0)
  },
  'some quiet': (_life, n) => vi.advanceTimersByTimeAsync(n * 200),
  'no line': ({ loseLine }) => loseLine(),
  'a line': ({ connect }) => connect(),
  'a line that breaks': ({ connect }, n) => connect(n % 12),
  'a new start': ({ restart }) => restart(),
  'a server set back'({ loseLine, own, group }, n) {
    loseLine()
    for (const archive of [own, group]) archive.setBackBy(n)
  },
  'a server whose clock is put right'({ loseLine, setClockRight }) {
    loseLine()
    setClockRight()
  },
  'deleted texts': ({ deleteHere }, n) => deleteHere(n % 2 === 0 ? room : boris, n),
} satisfies Record<string, (life: ReturnType<typeof beginLife>, n: number) => unknown>

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
  // Log and traces take most of the time.
  for (const method of ['debug', 'info', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue()
  vi.spyOn(crypto.subtle, 'digest').mockResolvedValue(new ArrayBuffer(32))
  plugMessaging()
  initLocalHistory()
})
afterEach(() => {
  vi.restoreAllMocks()
  delete window.tremzorchat
  vi.useRealTimers()
})

test.each([
  ['on a computer', false],
  ['in a browser', true],
])('whatever breaks %s, both chats hold in the end what the server has', async (_where, isBrowser) => {
  const doing = fc.tuple(fc.constantFrom(...(Object.keys(doings) as (keyof typeof doings)[])), fc.nat(99))
  const story = fc.array(doing, { maxLength: 30, size: 'max' })
  const anyLife = fc.asyncProperty(fc.boolean(), story, async (isFast, steps) => {
    const life = beginLife({ isBrowser, isFast })
    await life.restart()
    await doings['some texts'](life, 6)
    await life.connect()
    await doings['some quiet'](life, 10) // a shell has stored them
    for (const [name, n] of steps) await doings[name](life, n)

    for (const when of ['in the end', 'after one more start']) {
      life.loseLine() // it may be about to break
      await life.connect()
      if (isBrowser) await life.scrollUp()
      expect(life.faults(), when).toEqual([])
      await doings['some quiet'](life, 99)
      await life.restart()
    }
  })
  await fc.assert(anyLife, tries(5))
})
