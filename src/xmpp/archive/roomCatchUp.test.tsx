import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { NS } from '@/core/namespaces'
import { PLACE_STEP } from '@/core/session/messageOrder'
import { messagesWith } from '@/core/session/storedMessages'
import { useSession } from '@/core/session/sessionStore'
import { ensureChatHistoryLoaded } from '@/xmpp/archive/chatHistoryPages'
import { useHistoryGaps } from '@/xmpp/archive/historyGaps'
import {
  expectRoomHistory,
  isNewInReplay,
  isRoomCatchingUp,
  noteUntriedInRoom,
  readMissedInJoinedRooms,
  readMissedRoomMessages,
} from '@/xmpp/archive/roomCatchUp'
import { fakeArchive, type FakeArchive } from '@/xmpp/testing/archive'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import { initLocalHistory } from '@/xmpp/history/localHistory'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'
import { outboxKey } from '@/xmpp/outbox/outboxItems'
import { ensureContact } from '@/xmpp/roster/roster'
import { encryption, roomRecipients } from '@/xmpp/ports'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { groupAuthorOf } from '@/xmpp/rooms/groupAuthor'
import { handleMucPresence } from '@/xmpp/rooms/roomPresence'
import { markMucSendReady, resetMucSendReady } from '@/xmpp/rooms/roomState'
import { resetAccountState } from '@/xmpp/session/accountReset'
import { plugTexts, sealed } from '@/xmpp/testing/messaging'
import { plug } from '@/xmpp/testing/plug'

const anna = 'anna@kavinta.test'
const room = 'club@groups.kavinta.test'

let archive: FakeArchive

const text = (n: number) =>
  xml('message', { type: 'groupchat', from: `${room}/boris`, to: anna, id: `m${n}` }, xml('body', {}, `${n}`))
const say = (from: number, to: number) => {
  for (let n = from; n <= to; n++) archive.messages.push(text(n))
}
/** The messages as they come live, or as the room replays them to whoever joins. */
async function hear(from: number, to: number, replayed = false): Promise<void> {
  for (let n = from; n <= to; n++) {
    const message = text(n)
    message.append(xml('stanza-id', { xmlns: 'urn:xmpp:sid:0', by: room, id: String(n - 1) }))
    if (replayed) message.append(xml('delay', { xmlns: NS.DELAY, from: room, stamp: archive.stampOf(n - 1) }))
    await handleChatMessage(message)
  }
}
const naming = (jid: string) => xml('x', { xmlns: NS.MUC_USER }, xml('item', { jid }))
const count = () => messagesWith(room).length

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  localStorage.clear()
  archive = fakeArchive()
  setXmpp(archive.client)
  useSession.getState().reset()
  useSession.getState().setOnline(`${anna}/1`)
  useSession.getState().setContacts([{ jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' }])
  useSession.getState().setMucOccupant(room, 'boris', true, 'boris@kavinta.test/1')
  setLocalJid(`${anna}/1`)
  expectRoomHistory(room)
})
afterEach(async () => {
  await vi.runOnlyPendingTimersAsync()
  vi.useRealTimers()
  setXmpp(null)
  setLocalJid(null)
  useSession.getState().reset()
})

test('a lively evening missed is read whole, also when the line breaks while it is read', async () => {
  plug(encryption.isReady, () => true)
  say(1, 5)
  await readMissedRoomMessages(room)
  say(6, 10)
  await hear(6, 10)

  say(11, 170)
  expectRoomHistory(room)
  await hear(151, 170, true) // all that the room itself replays
  archive.breaksAfter(1)
  await readMissedRoomMessages(room)
  expect(count()).toBeLessThan(100)
  const gaps = () => Object.keys(useHistoryGaps.getState().below)
  expect(gaps()).toEqual([room])

  setXmpp(archive.client)
  expectRoomHistory(room)
  await hear(151, 170, true)
  await readMissedRoomMessages(room)
  expect(count()).toBe(170)
  expect(gaps()).toEqual([])
})

test('nobody waits for ever for what a group was to tell, however often it is entered over one line', async () => {
  plug(encryption.isReady, () => true)
  say(1, 5)
  await readMissedRoomMessages(room)
  expect(isRoomCatchingUp(room)).toBe(false)
  for (let entry = 0; entry < 2; entry++) {
    expectRoomHistory(room)
    expect(isRoomCatchingUp(room)).toBe(true)
    await vi.advanceTimersByTimeAsync(30_000)
    expect(isRoomCatchingUp(room)).toBe(false)
  }
})

test.each([
  ['its archive tells what was missed', () => readMissedRoomMessages(room)],
  ['a text is being opened', () => hear(1, 1)],
])('a group that is deleted while %s stays away', async (_when, come) => {
  plug(encryption.isReady, () => true)
  say(1, 50)
  const coming = come()
  useSession.getState().removeChatLocal(room)
  await coming
  expect([useSession.getState().contacts, count()]).toEqual([[], 0])
})

test('a long gap is closed also over a line that breaks after every second page', async () => {
  plug(encryption.isReady, () => true)
  say(1, 5)
  await readMissedRoomMessages(room)
  say(6, 400)
  for (let connection = 0; connection < 12; connection++) {
    setXmpp({ ...archive.client } as XmppClient)
    expectRoomHistory(room)
    archive.breaksAfter(2)
    await readMissedRoomMessages(room)
    say(401 + connection, 401 + connection)
  }
  expect(count()).toBeGreaterThan(400)
  expect(Object.keys(useHistoryGaps.getState().below)).toEqual([])
})

test.each([
  [{}, true],
  [{ readUpToTs: 4, readUpToId: 'm0' }, true],
  [{ lastTs: 5 }, false],
  [{ readUpToTs: 5 }, false],
  [{ readUpToId: 'm1' }, false],
  [{ readUpToId: 's1' }, false],
])('of what a room repeats, that is news which was neither known nor read elsewhere: %j', (known, isNew) => {
  const dacha = 'dacha@groups.kavinta.test'
  useChatPrefs.getState().patch(dacha, { lastTs: 0, readUpToTs: 0, readUpToId: '', ...known })
  expectRoomHistory(dacha)
  const message = { id: 'm1', from: dacha, to: dacha, body: '', ts: 5, stanzaIds: [{ by: dacha, id: 's1' }] }
  expect(isNewInReplay(dacha, { ...message, mine: false })).toBe(isNew)
  expect(isNewInReplay(dacha, { ...message, mine: true })).toBe(false)
})

test('texts that a room still sends to the old address before the next join hide no gap', async () => {
  plug(encryption.isReady, () => true)
  say(1, 5)
  await readMissedRoomMessages(room)

  say(6, 9)
  setXmpp({ ...archive.client } as XmppClient) // the sixth went into the broken connection
  await hear(7, 9)
  expectRoomHistory(room)
  await hear(8, 9, true)
  await readMissedRoomMessages(room)
  expect(count()).toBe(9)
})

test('a gap of more than a thousand entries is closed, also past a page that a hanging server left unanswered', async () => {
  plug(encryption.isReady, () => true)
  say(1, 5)
  await readMissedRoomMessages(room)
  say(6, 1100)
  expectRoomHistory(room)
  const timeout = Object.assign(new Error(), { name: 'TimeoutError' })
  vi.spyOn(archive.client.iqCaller, 'request').mockRejectedValueOnce(timeout)
  await readMissedRoomMessages(room)
  expect(count()).toBe(1100)
})

test('the next start takes a text for known only once the shell has stored it', async () => {
  plug(encryption.isReady, () => true)
  let stores = false
  window.tremzorchat = { platform: 'win32', historyPut: () => Promise.resolve({ ok: stores }) }
  onTestFinished(() => {
    delete window.tremzorchat
  })
  initLocalHistory()
  const knownAtNextStart = () => localStorage.getItem(`tremzorchat-room-sync:${anna}:${room}`)?.split(' ')[0]
  say(1, 5)
  await readMissedRoomMessages(room)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(knownAtNextStart()).toBeUndefined()

  stores = true
  await hear(6, 6)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(knownAtNextStart()).toBe('5')

  // The seventh takes longer to decrypt than the eighth.
  let decrypted: ((text: string) => void) | undefined
  plugTexts(() => new Promise((resolve) => (decrypted = resolve)))
  const id = xml('stanza-id', { xmlns: NS.SID, by: room, id: '6' })
  const seventh = xml('message', { type: 'groupchat', from: `${room}/boris`, id: 'm7' }, ...sealed('7'), id)
  const handled = handleChatMessage(seventh)
  await hear(8, 8)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(knownAtNextStart()).toBe('5')
  await vi.waitUntil(() => decrypted) // a busy machine may not have begun yet
  decrypted!('7')
  await Promise.all([handled, vi.advanceTimersByTimeAsync(1000)])
  await hear(9, 9)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(knownAtNextStart()).toBe('8')
})

test('after a reload a group with a waiting text is read as a group, and own texts in it show once', async () => {
  plug(encryption.isReady, () => true)
  archive.messages.push(
    xml('message', { type: 'groupchat', from: `${room}/Аня`, id: 'own' }, xml('body', {}, '1'), naming(anna)),
  )
  useSession.getState().reset()
  localStorage.setItem(outboxKey(anna), JSON.stringify([{ id: 'waiting', to: room, body: '2', ts: Date.now() }]))
  const outbox = getTextOutbox()
  useSession.getState().setOnline(`${anna}/1`)
  outbox.stop()
  await ensureChatHistoryLoaded(room)
  expect(messagesWith(room).map(({ id }) => id)).toEqual(['own', 'waiting'])

  ensureContact(room, { mucNick: 'Аня' }) // the bookmarks come
  await readMissedRoomMessages(room)
  expect(count()).toBe(2)
})

test('what a group has lost with a day leaves once more, unless all have read it', async () => {
  plug(encryption.isReady, () => true)
  plug(roomRecipients.load, () => ['boris@kavinta.test', 'vera@kavinta.test'])
  const stanzaIds = [{ by: room, id: 'gone' }]
  const own = { from: anna, to: room, mine: true, encrypted: true, mucNick: 'anna', stanzaIds } as const
  const write = (id: string, ts: number, readBy: string[] = []) =>
    useSession.getState().addMessage({ ...own, id, body: id, ts, place: ts * PLACE_STEP, readBy })
  say(1, 5)
  await readMissedRoomMessages(room)
  const start = Date.parse(archive.stampOf(0))
  write('older than the archive', start - 60_000)
  write('read by all', start + 60_000, ['vera'])
  write('lost', start + 61_000)
  write('lost too', start + 62_000, ['anna', 'boris'])
  const leaving = () => messagesWith(room).flatMap(({ id, receipt }) => (receipt === 'sending' ? [id] : []))

  expectRoomHistory(room)
  await readMissedRoomMessages(room)
  expect(leaving()).toEqual([])
  archive.messages.length = 2 // yesterday's backup came back
  expectRoomHistory(room)
  await readMissedRoomMessages(room)
  expect(leaving()).toEqual(['lost', 'lost too'])
})

/** A server that was set back has lost the newest text that is known here. */
function loseADay(lastKept: number): void {
  const ts = Date.parse(archive.stampOf(lastKept))
  const lost = { id: 'lost', from: room, to: room, body: 'lost', ts, place: ts * PLACE_STEP, mine: false }
  useSession.getState().addMessage({ ...lost, mucNick: 'boris', stanzaIds: [{ by: room, id: '99999' }] })
  localStorage.setItem(`tremzorchat-room-sync:${anna}:${room}`, `99999 ${ts}`)
  const { stampOf } = archive
  archive.stampOf = (n) => stampOf(n < lastKept ? n : n + 3600)
}

function startAgain(): void {
  const { messages } = useSession.getState()
  resetAccountState()
  useSession.getState().setOnline(`${anna}/1`)
  useSession.setState({ messages }) // as they are read from the disk
  setXmpp(archive.client)
  expectRoomHistory(room)
}

test('a group whose server was set back isn’t read from its beginning, but all that was missed since is', async () => {
  plug(encryption.isReady, () => true)
  say(1, 2400)
  loseADay(2400)
  say(3001, 3300)
  const own = { id: 'own', from: anna, to: room, body: 'own', mine: true, mucNick: 'anna' }
  useSession.getState().addMessage({ ...own, ts: Date.parse(archive.stampOf(2700)), receipt: 'sending' })
  const reading = readMissedRoomMessages(room)
  const left = { receipt: undefined, stanzaIds: [{ by: room, id: '10000' }] }
  useSession.getState().patchOwnMessage('own', left) // the answer doesn't have it
  await reading
  expect(messagesWith(room).filter(({ body }) => Number(body) > 3000)).toHaveLength(300)
  expect(archive.pages).toBeLessThan(12)
})

test('after such a day a gap closes also when the program ended while it was read', async () => {
  plug(encryption.isReady, () => true)
  say(1, 100)
  loseADay(100)
  say(101, 600)
  archive.breaksAfter(6)
  await readMissedRoomMessages(room)

  startAgain()
  await readMissedRoomMessages(room)
  expect(messagesWith(room).filter(({ body }) => Number(body) > 100)).toHaveLength(500)
})

test('after such a day a long gap closes also where the newest known entry was a read mark', async () => {
  plug(encryption.isReady, () => true)
  say(1, 40)
  const mark = xml('displayed', { xmlns: NS.CHAT_MARKERS, id: 'm40' })
  archive.messages.push(xml('message', { type: 'groupchat', from: `${room}/boris`, to: anna, id: 'read' }, mark))
  await readMissedRoomMessages(room)
  await vi.advanceTimersByTimeAsync(10_000)
  archive.setBackBy(1)
  say(41, 1700)
  archive.breaksAfter(30)
  setXmpp({ ...archive.client } as XmppClient)
  expectRoomHistory(room)
  await readMissedRoomMessages(room)
  expect(count()).toBeLessThan(1300)

  startAgain()
  await readMissedRoomMessages(room)
  expect(count()).toBe(1700)
})

test('after such a day a web page, which has no texts of its own, doesn’t read years', async () => {
  plug(encryption.isReady, () => true)
  say(1, 5000)
  localStorage.setItem(`tremzorchat-room-sync:${anna}:${room}`, '99999')
  await readMissedRoomMessages(room)
  expect(archive.pages).toBeLessThan(30)
})

test('whoever looked into a new group for a moment finds all that was said since', async () => {
  plug(encryption.isReady, () => true)
  say(1, 40)
  await ensureChatHistoryLoaded(room)
  say(41, 1500)
  await readMissedRoomMessages(room)
  expect(count()).toBe(1500)
})

test('a text that a fast server dated ahead doesn’t hide what was said once its clock was right', async () => {
  plug(encryption.isReady, () => true)
  say(1, 5)
  await readMissedRoomMessages(room)
  const { stampOf } = archive
  archive.stampOf = (n) => (n === 4 ? new Date(Date.now() + 3 * 3_600_000).toISOString() : stampOf(n))
  say(6, 8)
  expectRoomHistory(room)
  await hear(5, 5, true) // the only one since then, by its time
  await readMissedRoomMessages(room)
  expect(count()).toBe(8)
})

test('whoever was away for longer than the archive keeps texts gets all that it still has', async () => {
  plug(encryption.isReady, () => true)
  const old = { id: 'old', from: room, to: room, body: 'old', ts: 1, place: PLACE_STEP, mine: false, mucNick: 'boris' }
  useSession.getState().addMessage({ ...old, stanzaIds: [{ by: room, id: '9999' }] })
  localStorage.setItem(`tremzorchat-room-sync:${anna}:${room}`, '9999')
  say(1, 1500)
  await readMissedRoomMessages(room)
  expect(count()).toBe(1501)
})

test('a gap closes also where the archive has deleted its rest since the line broke', async () => {
  plug(encryption.isReady, () => true)
  say(1, 5)
  await readMissedRoomMessages(room)
  say(6, 400)
  const request = archive.client.iqCaller.request.bind(archive.client.iqCaller)
  archive.breaksAfter(2)
  const gone = Object.assign(new Error('unknown'), { condition: 'item-not-found' })
  for (let connection = 0; connection < 3; connection++) {
    setXmpp({ ...archive.client } as XmppClient)
    expectRoomHistory(room)
    await readMissedRoomMessages(room)
    archive.client.iqCaller.request = async (iq) => {
      const before = iq.getChild('query')?.getChild('set')?.getChildText('before')
      if (before === '320') throw gone
      const answer = await request(iq)
      if (before === '360') answer.getChild('fin')!.attrs.complete = 'true'
      return answer
    }
  }
  const { pages } = archive
  await readMissedRoomMessages(room)
  expect(archive.pages).toBe(pages) // it is read
})

test('the archive is left alone when the replay reaches what is known', async () => {
  plug(encryption.isReady, () => true)
  say(1, 5)
  await readMissedRoomMessages(room)
  say(6, 8)
  expectRoomHistory(room)
  await hear(1, 8, true)
  const { pages } = archive
  await readMissedRoomMessages(room)
  expect(archive.pages).toBe(pages)
  expect(count()).toBe(8)
})

test('nobody can pass his text off as the newest known one, and so hide what was written meanwhile', async () => {
  plug(encryption.isReady, () => true)
  say(1, 5)
  await readMissedRoomMessages(room)
  say(6, 60)
  expectRoomHistory(room)
  const spam = text(60)
  spam.append(xml('stanza-id', { xmlns: NS.SID, by: `${room}/x`, id: '4' }))
  spam.append(xml('delay', { xmlns: NS.DELAY, from: room, stamp: archive.stampOf(59) }))
  spam.append(xml('stanza-id', { xmlns: NS.SID, by: room, id: '59' }))
  await handleChatMessage(spam)
  await readMissedRoomMessages(room)
  expect(count()).toBe(60)
})

test('a replayed text stands where it was said, whatever id its sender gave it', async () => {
  plug(encryption.isReady, () => true)
  say(1, 5)
  await readMissedRoomMessages(room)
  expectRoomHistory(room)
  const attrs = { type: 'groupchat', from: `${room}/eva`, to: anna, id: '1' } // what the room calls the second one
  const delay = xml('delay', { xmlns: NS.DELAY, from: room, stamp: archive.stampOf(5) })
  const stanzaId = xml('stanza-id', { xmlns: NS.SID, by: room, id: '5' })
  await handleChatMessage(xml('message', attrs, xml('body', {}, 'Спам'), delay, stanzaId))
  expect(messagesWith(room).map(({ body }) => body)).toEqual(['1', '2', '3', '4', '5', 'Спам'])
})

test('whoever has the nick of somebody who left isn’t taken for the author of what the room replays', async () => {
  plug(encryption.isReady, () => true)
  plugTexts((message) => (groupAuthorOf(message)?.startsWith('vera') ? 'Код' : null))
  const occupant = (id: string) => xml('occupant-id', { xmlns: NS.OCCUPANT_ID, id })
  for (const [nick, jid] of Object.entries({ Вера: 'eva@kavinta.test/x', anna: `${anna}/1` }))
    handleMucPresence(xml('presence', { from: `${room}/${nick}` }, naming(jid), occupant(jid)))
  const replayed = (nick: string, id: string, ...children: Element[]) => {
    const attrs = { type: 'groupchat', from: `${room}/${nick}`, to: anna, id }
    return xml('message', attrs, ...children, occupant('another'))
  }
  const texts = [replayed('Вера', 'v', ...sealed('x')), replayed('anna', 's', xml('body', {}, 'Я вам должна'))]
  for (const [n, message] of texts.entries()) {
    const archived = replayed('', '')
    Object.assign(archived, { attrs: { ...message.attrs }, children: [...message.children] })
    archived.append(naming(n === 0 ? 'vera@kavinta.test' : 'eva@kavinta.test'))
    archive.messages.push(archived)
    message.append(xml('delay', { xmlns: NS.DELAY, from: room, stamp: archive.stampOf(n) }))
    message.append(xml('stanza-id', { xmlns: NS.SID, by: room, id: String(n) }))
    await handleChatMessage(message)
  }
  const unread = useSession.getState().totalUnread()
  const mark = xml('displayed', { xmlns: NS.CHAT_MARKERS, id: 's' })
  await handleChatMessage(replayed('anna', 'read', mark))
  expect(useSession.getState().totalUnread()).toBe(unread)
  await readMissedRoomMessages(room)
  expect(messagesWith(room)).toMatchObject([
    { body: 'Код', authenticatedSender: 'vera@kavinta.test' },
    { body: 'Я вам должна', mine: false },
  ])
})

test('a replayed text of somebody who has left is read from the archive, which names him', async () => {
  plug(encryption.isReady, () => true)
  plugTexts((message) => (groupAuthorOf(message) ? 'Ушёл' : null))
  say(1, 2)
  await readMissedRoomMessages(room)
  const last = (...children: Element[]) =>
    xml('message', { type: 'groupchat', from: `${room}/boris`, id: 'last' }, ...sealed('x'), ...children)
  archive.messages.push(last(naming('forged@kavinta.test'), naming('boris@kavinta.test')))

  expectRoomHistory(room)
  await hear(2, 2, true)
  await handleChatMessage(last(xml('delay', { xmlns: NS.DELAY, stamp: archive.stampOf(2) })))
  await readMissedRoomMessages(room)
  expect(messagesWith(room).at(-1)).toMatchObject({ body: 'Ушёл', authenticatedSender: 'boris@kavinta.test' })
})

test('a text that the keys were not there for is not taken for known, so the next run reads it', async () => {
  plug(encryption.isReady, () => true)
  say(1, 2)
  await readMissedRoomMessages(room)
  const from = `${room}/boris`
  archive.messages.push(
    xml('message', { type: 'groupchat', from, id: 'x' }, ...sealed('x'), naming('boris@kavinta.test')),
  )
  say(4, 200)

  expectRoomHistory(room)
  plugTexts(() => {
    noteUntriedInRoom(room)
    return Promise.resolve(null)
  })
  await readMissedRoomMessages(room)
  say(201, 201)
  await hear(201, 201)
  expect(count()).toBe(200)

  plugTexts(() => 'Открылось')
  await readMissedRoomMessages(room)
  expect(messagesWith(room)[2]?.body).toBe('Открылось')
})

test('what a new device had no keys for opens in its group once a backup brought them', async () => {
  plug(encryption.isReady, () => true)
  markMucSendReady(room)
  onTestFinished(resetMucSendReady)
  const from = `${room}/boris`
  archive.messages.push(
    xml('message', { type: 'groupchat', from, id: 'x' }, ...sealed('x'), naming('boris@kavinta.test')),
  )
  say(2, 50)
  await readMissedRoomMessages(room)
  plugTexts(() => 'Открылось')
  await readMissedInJoinedRooms()
  expect(count()).toBe(49)
  await readMissedInJoinedRooms({ otherKeys: true })
  expect(messagesWith(room)[0]?.body).toBe('Открылось')
})

test('nobody names the author of his own live text', async () => {
  plugTexts((message) => (groupAuthorOf(message) ? 'Подделка' : null))
  useSession.getState().reset()
  useSession.getState().setOnline(`${anna}/1`)
  ensureContact(room, { kind: 'group' }) // no bookmark has told the own nick yet
  const forged = (from: string, ...children: Element[]) =>
    handleChatMessage(xml('message', { type: 'groupchat', from, to: anna, id: 'forged' }, ...children))
  await forged(`${room}/boris`, ...sealed('x'), naming('boris@kavinta.test'))
  await forged(`${room}/eva`, xml('body', {}, 'Я тебе должна'), naming(anna))
  expect(messagesWith(room)).toMatchObject([{ mucNick: 'eva', mine: false }])
})

test('an archived text stays its author’s when somebody else has taken the nick', async () => {
  plugTexts(() => 'Привет')
  ensureContact(room, { mucOccupantJids: { boris: 'eva@kavinta.test' } })
  const attrs = { type: 'groupchat', from: `${room}/boris`, id: 'old' }
  archive.messages.push(xml('message', attrs, ...sealed('x'), naming('boris@kavinta.test')))
  await ensureChatHistoryLoaded(room)
  expect(messagesWith(room)).toMatchObject([{ authenticatedSender: 'boris@kavinta.test' }])
})
