import { beforeEach, expect, test } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { makeId } from '@/core/ids'
import { conversationKey } from '@/core/jid'
import { areKeysElsewhere } from '@/core/ports'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { countAllTexts, leaveOff, missedTexts, noteVisit } from '@/core/session/unread'

const [anna, boris] = ['anna@a.test', 'boris@a.test']
const session = () => useSession.getState()
const row = () => session().contacts.find(({ jid }) => jid === boris)
const kept = () => useChatPrefs.getState().get(boris)

const his = (n: number, fields: Partial<ChatMessage> = {}): ChatMessage => ({
  id: `b${n}`,
  from: boris,
  to: anna,
  body: `${n}`,
  ts: n * 1000,
  place: n * 1000,
  mine: false,
  stanzaIds: [{ by: anna, id: `entry ${n}` }],
  ...fields,
})
const hers = (n: number, id = makeId('m')) => his(n, { id, from: anna, to: boris, mine: true, stanzaIds: undefined })
const readAndDelete = (...messages: ChatMessage[]) => {
  session().markRead(boris)
  session().deleteMessagesLocal(boris, messages)
}
const come = (...messages: ChatMessage[]) => session().addMessages(boris, messages, 'archive')

/** What the list tells after the program started anew. */
function restart(): void {
  session().reset()
  forgetAccountValues()
  session().setOnline(`${anna}/pc`)
  session().setContacts([{ jid: boris, name: 'Борис' }])
}

beforeEach(() => {
  areKeysElsewhere.connect(() => false)
  localStorage.clear()
  useChatPrefs.setState({ byJid: {} })
  restart()
})

test('an own text that waited for the line hides nothing that was written before it', () => {
  come(his(1))
  session().markRead(boris)
  come(hers(5))
  session().markRead(boris)
  come(his(2), his(3))
  expect(row()).toMatchObject({ unread: 2, lastPreview: 'Вы: 5' })
})

test('only an answer from a program that may not tell how far it has read makes read what stood before it', () => {
  come(his(1), his(2), hers(3), his(4))
  expect(row()?.unread).toBe(3)
  come(hers(5, 'another-program'), his(6))
  expect(row()?.unread).toBe(1)
})

test.each([makeId('m'), makeId('rinv'), `signal-chat-${crypto.randomUUID()}`])(
  'what one of our programs sent without a look into the chat hides nothing: %s',
  (id) => {
    come(his(1), his(2), hers(3, id))
    expect(row()?.unread).toBe(2)
  },
)

test('in a group nobody hides texts by taking the archive’s name of the last read one for his own', () => {
  come(his(1))
  session().markRead(boris)
  come(his(2), his(3), his(4, { id: 'entry 1' }))
  expect(row()?.unread).toBe(3)
})

test('a clock that is days behind hides nothing', () => {
  const slow = { ts: -3 * 86_400_000 }
  come(his(1))
  session().markRead(boris)
  come(his(2, slow))
  expect(row()?.unread).toBe(1)
  session().markRead(boris)
  come(his(3, slow), his(4, slow))
  expect(row()?.unread).toBe(2)
})

test.each([
  ['removed', () => session().removeChatLocal(boris)],
  ['cleared', () => session().clearChat(boris)],
  ['read, and its last text deleted', () => readAndDelete(his(107))],
  ['read, and all its texts deleted', () => readAndDelete(his(100), his(107))],
])('a text that was on its way when its chat was %s is news, also by the server’s time', (_, empty) => {
  come(his(100), his(107))
  empty()
  session().addMessage(his(109))
  come(his(109, { ts: 103_000 }))
  expect(row()?.unread).toBe(1)
})

test('a page without the texts goes by the number that it kept, and counts nothing twice', () => {
  come(his(1))
  session().markRead(boris)
  come(his(2), his(3), his(4))
  restart()
  expect(row()?.unread).toBe(3)
  come(his(4), his(5)) // the archive repeats what came since it was last read
  expect(row()?.unread).toBe(4)
  come(his(1), his(2), his(3, { retracted: true }))
  expect(row()?.unread).toBe(3)
})

test('a page that has nothing but its missed calls yet goes by what it kept, and tells of no old call as if it were new', () => {
  const call = his(2, { body: 'Звонок', callEvent: 'missed', stanzaIds: undefined })
  come(his(1), call)
  session().markRead(boris)
  come(his(3), his(4))
  restart()
  come(call)
  expect([row()?.unread, row()?.lastPreview]).toEqual([2, undefined])
  come(his(1), his(3), his(4))
  expect(row()).toMatchObject({ unread: 2, lastPreview: '4' })
})

test('a page that has read the archive to its beginning counts the texts alone', () => {
  come(his(1), his(2))
  restart()
  come(his(1, { retracted: true }), his(2), his(3))
  session().setMamMeta(boris, { mamComplete: true })
  expect(row()?.unread).toBe(2)
})

test('a look into a chat whose texts aren’t here yet reads no more than its row tells', () => {
  come(his(1), his(2))
  restart()
  session().markRead(boris)
  expect(row()?.unread).toBe(0)
  come(his(1), his(2), his(3))
  expect(row()?.unread).toBe(1)
})

test('a look into a chat in a tab without the keys reads nothing that is locked or missing there', () => {
  const locked = his(3, { body: '🔒', omemoError: true })
  come(his(1))
  session().markRead(boris)
  come(his(2))
  restart()
  areKeysElsewhere.connect(() => true)
  session().setMamMeta(boris, { mamComplete: true })
  come(hers(1))
  session().markRead(boris)
  expect(row()?.unread).toBe(1)
  come(locked)
  session().markRead(boris)
  session().markRead(boris, locked)
  expect(row()?.unread).toBe(2)
  session().markReadUpTo(boris, 'entry 3') // in the other tab
  expect(row()?.unread).toBe(0)
  come(his(4)) // in the clear
  session().markRead(boris)
  expect(row()?.unread).toBe(0)
})

test('what another device has read ends the kept number, also before the text is here', () => {
  come(his(1), his(2))
  restart()
  expect([session().markReadUpTo(boris, 'entry 3'), row()?.unread]).toEqual([false, 2])
  expect([session().markReadUpTo(boris, 'entry 2'), row()?.unread]).toEqual([true, 0])
})

test('where the texts are stored, they alone count: the number may be older than a crash', () => {
  come(his(1))
  session().markRead(boris)
  const before = useChatPrefs.getState().byJid
  come(his(2), his(3))
  useChatPrefs.setState({ byJid: before }) // local storage has forgotten its last moments
  restart()
  countAllTexts()
  come(his(1), his(2), his(3))
  expect(row()?.unread).toBe(2)
})

test('whoever clears a chat right before a crash doesn’t find its number again', () => {
  come(his(1), his(2))
  const before = useChatPrefs.getState().byJid
  session().clearChat(boris)
  useChatPrefs.setState({ byJid: before })
  restart()
  expect(row()?.unread).toBe(0)
  come(his(3))
  restart()
  expect(row()?.unread).toBe(1)
})

test('whoever deletes the last texts that he read right before a crash doesn’t find older ones unread', () => {
  come(his(1), his(2), his(3))
  const before = useChatPrefs.getState().byJid
  readAndDelete(his(3))
  readAndDelete(his(2))
  useChatPrefs.setState({ byJid: before })
  restart()
  countAllTexts()
  come(his(1), his(4))
  expect(row()?.unread).toBe(2)
  session().markReadUpTo(boris, 'entry 3')
  expect(row()?.unread).toBe(1)
})

test('a kept number that speaks of a text deleted right before a crash ends with the mark of that text', () => {
  come(his(1), his(2), his(3), hers(4))
  const before = useChatPrefs.getState().byJid
  readAndDelete(his(3))
  useChatPrefs.setState({ byJid: before })
  restart()
  come(his(2), hers(4))
  session().markReadUpTo(boris, 'entry 3')
  expect(row()?.unread).toBe(0)
})

test('what was on its way to a cleared chat is still news after a restart, though it is dated before the last text', () => {
  come(his(100), his(107))
  session().clearChat(boris)
  come(his(109, { ts: 103_000 }))
  restart()
  expect(row()?.unread).toBe(1)
})

test.each([
  ['', () => session().markReadUpTo('club@groups.a.test', 'entry 1')], // as the group knows it
  [', also when he looks at it while it tells its past', () => session().markRead('club@groups.a.test')],
])('whoever leaves a group and enters it again finds nothing new that he has read%s', (_when, halfway) => {
  const room = 'club@groups.a.test'
  const enter = () => session().setContacts([{ jid: room, name: 'Клуб', kind: 'group' }])
  const said = (n: number) => his(n, { from: room, to: room, stanzaIds: [{ by: room, id: `entry ${n}` }] })
  enter()
  session().addMessages(room, [said(1), said(2)], 'archive')
  session().markRead(room)
  session().removeChatLocal(room)
  enter()
  session().addMessages(room, [said(1)], 'archive')
  halfway()
  session().addMessages(room, [said(2)], 'archive')
  expect(session().contacts.find(({ jid }) => jid === room)?.unread).toBe(0)
})

test('the past of an account that is new to the device is no news', () => {
  useChatPrefs.getState().patch(anna, { since: 2000 })
  come(his(1), his(2), his(3))
  expect(row()?.unread).toBe(1)
})

test.each([0, 2])('earlier versions kept only a number where nobody had read: %i', (unread) => {
  useChatPrefs.setState({ byJid: { [boris]: { unread, lastTs: 3000 } } })
  countAllTexts()
  come(his(1), his(2), his(3), his(4))
  expect(row()?.unread).toBe(unread + 1)
})

test('the number of an earlier version stays also on a page that finds older texts in the archive', () => {
  useChatPrefs.setState({ byJid: { [boris]: { unread: 2, lastTs: 4000 } } })
  restart()
  come(his(1), his(2), his(3), his(4))
  session().setMamMeta(boris, { mamComplete: true })
  expect(row()?.unread).toBe(2)
})

test('a look into a chat of an earlier version reads all that its number told', () => {
  useChatPrefs.setState({ byJid: { [boris]: { unread: 2, lastTs: 3000, readUpToId: 'b1', readUpToTs: 1000 } } })
  restart()
  session().markRead(boris)
  come(his(1), his(2), his(3), his(4))
  expect(row()?.unread).toBe(1)
})

test('a number that is held may fall, and rises once it is decided that nobody looks', () => {
  come(his(1))
  const decide = session().holdUnread(boris)
  come(his(2))
  expect([row()?.unread, kept().unread]).toEqual([1, 2])
  decide()
  expect(row()?.unread).toBe(2)
})

test('the row tells the last text, also when a later one was deleted here and an older one comes', () => {
  come(his(9))
  session().deleteMessageLocal(boris, his(9))
  expect(row()).toMatchObject({ lastPreview: '', unread: 0 })
  come(his(5))
  expect(row()).toMatchObject({ lastPreview: '5', lastTs: 5000 })
})

test.each<[string, () => void, string[]]>([
  ['once, he reads on after what he saw', () => {}, ['3', '4']],
  ['twice, too', () => leaveOff(boris), ['3', '4']],
  ['and again before he has seen what came since', () => (come(his(7)), leaveOff(boris)), ['3', '4', '7']],
  ['what came since then, he talks on', () => (come(his(7)), session().markRead(boris), leaveOff(boris)), []],
  ['and reads on another device, he is done', () => (come(his(7)), session().markReadUpTo(boris, 'entry 7')), []],
])('when somebody answers in the middle of reading %s', (_, then, rest) => {
  come(his(1), his(2), his(3), his(4))
  session().markRead(boris, his(2))
  leaveOff(boris)
  come(hers(5))
  session().markRead(boris)
  then()
  noteVisit(anna, boris)
  const list = session().messages[conversationKey(anna, boris)]!
  expect(missedTexts(boris, list).texts.map(({ body }) => body)).toEqual(rest)
})
