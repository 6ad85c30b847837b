import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { NS } from '@/core/namespaces'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { RECOVERY_PREFIX } from '@/core/protocol/recoveryPayload'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messagesWith } from '@/core/session/storedMessages'
import { useSession } from '@/core/session/sessionStore'
import { storeHeldItems } from '@/core/storedItem'
import { MESSAGE_ACTION_PREFIX } from '@/core/protocol/hiddenBody'
import { catchUpArchive } from '@/xmpp/archive/archiveCatchUp'
import { loadArchiveSyncPoint, readWaitingAgain } from '@/xmpp/archive/syncPoint'
import { fakeArchive, type FakeArchive } from '@/xmpp/testing/archive'
import { xml } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { initLocalHistory } from '@/xmpp/history/localHistory'
import { callsWhileAway, encryption } from '@/xmpp/ports'
import { plugTexts } from '@/xmpp/testing/messaging'
import { plug } from '@/xmpp/testing/plug'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'

let archive: FakeArchive

const text = (id: string, body = id) =>
  xml('message', { type: 'chat', from: `${boris}/phone`, to: anna, id }, xml('body', {}, body))
const receipt = () =>
  xml('message', { type: 'chat', from: boris, to: anna }, xml('received', { xmlns: NS.RECEIPTS, id: 'x' }))
const encryptedFor = (id: string, device: number, by = 1) =>
  xml(
    'message',
    { type: 'chat', from: `${boris}/phone`, to: anna, id },
    xml(
      'encrypted',
      { xmlns: NS.OMEMO },
      xml('header', { sid: String(by) }, xml('key', { rid: String(device) })),
      xml('payload', {}, 'x'),
    ),
  )

beforeEach(() => {
  vi.useFakeTimers({ now: Date.parse('2026-05-01T14:00:00Z'), toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  localStorage.clear()
  useChatPrefs.setState(useChatPrefs.getInitialState())
  useChatPrefs.getState().patch(anna, { since: Date.now() })
  archive = fakeArchive()
  setXmpp(archive.client)
  useSession.getState().reset()
  useSession.getState().setOnline(`${anna}/1`)
})
afterEach(() => {
  setXmpp(null)
  useSession.getState().reset()
  delete window.tremzorchat
  vi.useRealTimers()
})

const bodies = () => messagesWith(boris).map(({ body }) => body)

test('a text that came late and live takes its place among those that the archive brings', async () => {
  archive.messages = [text('m1', 'раз'), text('m2', 'два')]
  const live = { from: boris, to: anna, ts: Date.now(), mine: false }
  useSession.getState().addMessage({ ...live, id: 'm1', body: 'раз' })
  await catchUpArchive()
  expect(bodies()).toEqual(['раз', 'два'])
})

test('a note to oneself comes back, though the server leaves out to whom it went', async () => {
  archive.messages = [xml('message', { type: 'chat', from: `${anna}/1`, id: 'note' }, xml('body', {}, 'Купить хлеб'))]
  await catchUpArchive()
  expect(messagesWith(anna)).toMatchObject([{ body: 'Купить хлеб', mine: true }])
})

test('a page changes the store once, and a receipt finds the text above it in the same page', async () => {
  const own = xml('message', { type: 'chat', from: anna, to: boris, id: 'own' }, xml('body', {}, 'own'))
  const seen = xml(
    'message',
    { type: 'chat', from: boris, to: anna },
    xml('displayed', { xmlns: NS.CHAT_MARKERS, id: 'own' }),
  )
  archive.messages = [own, seen, ...Array.from({ length: 70 }, (_, n) => text(`m${n}`))]
  const shown: number[] = []
  const stop = useSession.subscribe(() => shown.push(bodies().length))
  await catchUpArchive()
  stop()
  expect(shown).toEqual([59, 71])
  expect(messagesWith(boris).find(({ mine }) => mine)?.receipt).toBe('displayed')
})

test('a thousand missed texts are counted with their pages, and not with each of them', async () => {
  archive.messages = [text('known')]
  await catchUpArchive()
  useSession.getState().markRead(boris)
  archive.messages.push(...Array.from({ length: 1000 }, (_, n) => text(`m${n}`)))
  const counted = vi.spyOn(useChatPrefs.getState(), 'setReadState')
  await catchUpArchive()
  expect(useSession.getState().totalUnread()).toBe(1000)
  expect(counted.mock.calls.length).toBeLessThan(100)
})

test('all that came is unread, also where one run ends and the next begins within a second', async () => {
  archive.messages = [text('known')]
  await catchUpArchive()
  useSession.getState().markRead(boris)
  const [first, later] = [archive.stampOf(0), archive.stampOf(60)]
  archive.stampOf = (place) => (place === 0 ? first : later)
  archive.messages.push(...Array.from({ length: 5699 }, receipt), text('last of a run'), text('first of the next'))
  expect((await catchUpArchive()).added).toBe(2)
  expect(useSession.getState().totalUnread()).toBe(2)
})

test('a slow catch-up gets further with every connection, though none of them lasts to its end', async () => {
  archive.messages = Array.from({ length: 300 }, (_, n) => text(`m${n}`))
  let pagesOfThisLine = 0
  const stop = useSession.subscribe((now, before) => {
    if (now.messages === before.messages) return
    vi.setSystemTime(Date.now() + 6000)
    if (++pagesOfThisLine === 2) setXmpp(null)
  })
  await catchUpArchive().catch(() => {})
  stop()
  expect(bodies()).toHaveLength(120)

  setXmpp(archive.client)
  archive.pages = 0
  await catchUpArchive()
  expect(archive.pages).toBe(3)
  expect(bodies()).toHaveLength(300)
})

test('a full storage doesn’t keep a first catch-up at its beginning', async () => {
  archive.messages = Array.from({ length: 5800 }, (_, n) => text(`m${n}`))
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  archive.breaksAfter(60)
  await catchUpArchive()
  full.mockRestore()
  storeHeldItems()
  expect(bodies()).toHaveLength(5800)
})

test('what the shell has not stored yet is read again after a crash', async () => {
  let disk = { ok: false }
  window.tremzorchat = {
    platform: 'win32',
    historyGetAll: () => Promise.resolve({ ok: true, chats: {} }),
    historyPut: () => Promise.resolve(disk),
  }
  initLocalHistory()
  useSession.getState().reset()
  useSession.getState().setOnline(`${anna}/1`)
  await vi.advanceTimersByTimeAsync(0)
  archive.messages = [text('m1')]
  await catchUpArchive()
  expect(loadArchiveSyncPoint(anna)).toEqual({})
  disk = { ok: true }
  await catchUpArchive()
  expect(loadArchiveSyncPoint(anna)).toMatchObject({ lastId: '0' })
})

test('texts that never open hold up neither the newest one nor the next start', async () => {
  plug(encryption.isReady, () => true)
  plug(encryption.getDeviceId, () => 7)
  archive.messages = [
    encryptedFor('other', 8),
    encryptedFor('lost', 7, 7),
    ...Array.from({ length: 5800 }, receipt),
    encryptedFor('ours', 7),
    text('new'),
  ]
  await catchUpArchive()
  expect(bodies()).toContain('new')
  expect(useSession.getState().totalUnread()).toBe(0) // the past of a new device is no news
  // The one with a key for this device may open later, so reading begins before it.
  expect(loadArchiveSyncPoint(anna).lastId).toBe('5801')
  archive.pages = 0
  await catchUpArchive()
  expect(archive.pages).toBe(1)
})

test('a word of a newer version, which nobody here understands, is read once', async () => {
  const pin = `${MESSAGE_ACTION_PREFIX}{"v":1,"kind":"pin","targetId":"m1"}`
  const thanks = `${RECOVERY_PREFIX}{"type":"thanks"}`
  plug(encryption.getDeviceId, () => 7)
  plugTexts(({ attrs }) => (attrs.id === 'pin' ? pin : thanks))
  archive.messages = [encryptedFor('pin', 7), encryptedFor('thanks', 7), text('new')]
  await catchUpArchive()
  expect(bodies()).toEqual(['new'])
  expect(loadArchiveSyncPoint(anna).lastId).toBe('2')
})

test.each([
  ['a shell stores it, waits there', true, 1],
  ['nothing is stored, is read at each start', false, 4],
])('a text of a device that nobody has decided on, where %s', async (_where, isStored, pages) => {
  if (isStored) window.tremzorchat = { platform: 'win32', historyPut: () => Promise.resolve({ ok: true }) }
  plug(encryption.isReady, () => true)
  plug(encryption.getDeviceId, () => 7)
  plug(encryption.decryptMessage, async () => ({ is: 'closed', why: 'decision', hint: 'Ждёт.' }))
  const undecided = new Set([1, 2])
  plug(encryption.awaitsDecision, (_jid, device) => undecided.has(device))
  const texts = (count: number) => Array.from({ length: count }, (_, n) => text(`${count} ${n}`))
  archive.messages = [text('first'), encryptedFor('old', 7), ...texts(499), encryptedFor('newer', 7, 2), ...texts(99)]
  const starts = async () => {
    archive.pages = 0
    await catchUpArchive()
    return archive.pages
  }
  await starts()
  expect(await starts()).toBe(pages)
  expect(await starts()).toBe(pages)
  readWaitingAgain(anna)
  expect(await starts()).toBe(pages)
  const decideOn = (device: number) => {
    undecided.delete(device)
    readWaitingAgain(anna)
    return starts()
  }
  expect(await decideOn(2)).toBe(isStored ? 2 : 4)
  expect(await starts()).toBe(pages)
  expect(await decideOn(1)).toBe(4)
  expect(await starts()).toBe(pages)
})

test('the first start of this version tells of no calls that another own device took weeks ago', async () => {
  const told = vi.fn()
  plug(callsWhileAway, told)
  useChatPrefs.getState().patch(anna, { since: 0 })
  const call = (id: string) => {
    const attrs = { type: 'chat', from: `${boris}/phone`, to: anna, id }
    return xml('message', attrs, xml('control', { xmlns: CONTROL_NS, kind: 'call' }), xml('store', { xmlns: NS.HINTS }))
  }
  const days = [21, 20, 3, 2]
  archive.stampOf = (place) => new Date(Date.now() - days[place]! * 24 * 60 * 60 * 1000).toISOString()
  archive.messages = [text('first'), call('taken elsewhere'), text('last that it stored'), call('missed')]
  const stored = { from: boris, to: anna, body: 'x', mine: false, id: 'last that it stored' }
  useSession.getState().addMessage({ ...stored, ts: Date.parse(archive.stampOf(2)) })
  localStorage.setItem(`tremzorchat-mam-sync:${anna}`, JSON.stringify({ lastId: '0', lastTs: 1, archiveOnly: true }))
  await catchUpArchive()
  expect(told.mock.calls.flatMap(([calls]) => calls.map(({ id }: { id: string }) => id))).toEqual(['missed'])
})

test('what a new device had no keys for is read again once a backup brought them, and is no news', async () => {
  plug(encryption.getDeviceId, () => 8)
  plug(encryption.isReady, () => true)
  archive.messages = [text('old'), encryptedFor('for the restored one', 7), text('last')]
  await catchUpArchive()

  useSession.getState().reset() // a reload: the page keeps no messages
  useSession.getState().setOnline(`${anna}/1`)
  plug(encryption.getDeviceId, () => 7)
  await catchUpArchive()
  expect(messagesWith(boris).map(({ id }) => id)).toContain('for the restored one')
  expect(useSession.getState().totalUnread()).toBe(0)
})

test('over a fast line pages grow and are taken in order, and what opened them is saved once, before the sync point', async () => {
  archive.messages = Array.from({ length: 600 }, (_, n) => text(`m${n}`))
  const points: unknown[] = []
  plug(encryption.saveWaitingKeys, async () => {
    points.push(loadArchiveSyncPoint(anna))
    if (points.length === 1) throw new Error('disk full')
  })
  await catchUpArchive()
  expect(bodies()).toEqual(archive.messages.map(({ attrs }) => attrs.id))
  expect(archive.pages).toBe(4)
  await catchUpArchive()
  expect(points).toEqual([{}, {}])
  expect(loadArchiveSyncPoint(anna).lastId).toBe('599')
})

test('what the server has lost leaves once more, unless the friend has read it or the archive was not read to its end', async () => {
  archive.messages = [text('known')]
  await catchUpArchive()
  const ts = Date.parse(archive.stampOf(60))
  const own = { from: anna, to: boris, mine: true, encrypted: true, receipt: 'sent' } as const
  const write = (id: string, fields: Partial<ChatMessage> = {}) =>
    useSession.getState().addMessage({ ...own, id, body: id, ts, ...fields })
  write('of years ago', { ts: ts - 365 * 24 * 60 * 60 * 1000 })
  write('read', { receipt: 'displayed' })
  write('there')
  write('lost')
  write('lost too')
  const leaving = () => messagesWith(boris).flatMap(({ id, receipt }) => (receipt === 'sending' ? [id] : []))

  archive.messages.push(
    text('new'),
    xml('message', { from: `${anna}/1`, to: boris, id: 'there' }, xml('body', {}, 'x')),
  )
  archive.breaksAfter(0)
  await catchUpArchive()
  expect(leaving()).toEqual([])
  await catchUpArchive()
  expect(leaving()).toEqual(['lost', 'lost too'])
})

test('new texts stand below those that the server has lost', async () => {
  archive.messages = [text('old')]
  await catchUpArchive()
  const ts = Date.parse(archive.stampOf(60))
  const stanzaIds = [{ by: anna, id: 'gone' }]
  useSession.getState().addMessage({ id: 'lost', body: 'lost', from: boris, to: anna, mine: false, ts, stanzaIds })
  archive.stampOf = (place) => new Date(ts + place * 60_000).toISOString()
  archive.messages.push(text('new'))
  await catchUpArchive()
  expect(bodies()).toEqual(['old', 'lost', 'new'])
})

test('what came while one was away counts, also after the clock of the server was set back by an hour', async () => {
  archive.messages = [text('known')]
  await catchUpArchive()
  useSession.getState().markRead(boris)
  const anHourEarlier = new Date(Date.parse(archive.stampOf(0)) - 3_600_000).toISOString()
  archive.stampOf = () => anHourEarlier
  archive.messages.push(text('new'))
  await catchUpArchive()
  expect(useSession.getState().totalUnread()).toBe(1)
})
