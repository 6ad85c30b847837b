import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { forgetMessageRecoveryAuthorization, leaveMuc } from '@/core/ports'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRosterContact } from '@/core/session/contact'
import { rosterPeople } from '@/core/session/contactList'
import { personOf, resourcesOf } from '@/core/session/contactOf'
import { hideChat } from '@/core/session/hiddenChats'
import { useSession } from '@/core/session/sessionStore'

const me = 'ivan@a.test'
const olga = 'olga@a.test'
const petr = 'petr@a.test'
const room = 'room@groups.test'
const session = () => useSession.getState()
const contact = (jid: string) => session().contacts.find((candidate) => candidate.jid === jid)

const fromOlga = (fields: Partial<ChatMessage>): ChatMessage => ({
  id: 'm1',
  from: olga,
  to: me,
  body: 'Привет',
  ts: 1000,
  mine: false,
  ...fields,
})

beforeEach(() => {
  localStorage.clear()
  useChatPrefs.setState({ byJid: {} })
  session().reset()
  session().setOnline(`${me}/pc`)
  session().allowChatBack(olga)
})

test('a lost connection takes everyone offline and empties the rooms; an error inside a running one does not', () => {
  session().setContacts([{ jid: olga, name: 'Ольга' }])
  session().setResourceOnline(`${olga}/phone`, true)
  session().setMucOccupant(room, 'Пётр', true, `${petr}/pc`)
  session().setMucJoined(room, true)
  session().noteStreamError('Сбой')
  expect(session()).toMatchObject({ conn: 'online', error: 'Сбой' })
  expect(session().resolveMucOccupantResource(room, 'Пётр')).toBe(`${petr}/pc`)
  session().setReconnecting()
  session().setConnecting()
  session().setOnline(`${me}/pc`)
  expect(contact(olga)).toMatchObject({ status: 'offline', resources: [] })
  expect(resourcesOf(olga)).toEqual([])
  expect(contact(room)).toMatchObject({ mucJoined: false, mucOccupants: [], mucOccupantJids: {} })
  expect(session().mucOccupantResources).toEqual({})
})

test('a roster refresh updates and adds, keeps what only this device knows, and changes nothing when it is the same', () => {
  useChatPrefs.getState().setReadState(petr, { unread: 4 })
  session().addMessage(fromOlga({}))
  session().setMamMeta(olga, { mamLoaded: true })
  const roster = () => [
    { jid: 'Olga@a.test', name: 'Ольга', subscription: 'both', circles: ['Семья'] },
    { jid: petr, name: 'Пётр', subscription: 'to' },
  ]
  session().setContacts(roster())
  expect(contact(olga)).toMatchObject({ name: 'Ольга', lastPreview: 'Привет', lastTs: 1000, mamLoaded: true })
  expect(contact(petr)).toMatchObject({ unread: 4 })
  const before = session().contacts
  session().setContacts(roster())
  expect(session().contacts).toBe(before)

  // Later features add fields of their own.
  useSession.setState({ contacts: before.map((known) => ({ ...known, mood: 'весел' })) })
  session().setContacts([{ jid: olga, name: 'Ольга Петровна', subscription: 'to' }])
  expect(contact(olga)).toMatchObject({ name: 'Ольга Петровна', subscription: 'to', mood: 'весел' })

  session().setMucOccupant(room, 'Анна', true)
  session().pruneRoster([petr])
  expect(session().contacts.map(({ jid }) => jid)).toEqual([petr, room])
})

test('whoever left the roster after his chat was deleted comes back as a stranger', () => {
  session().setContacts([{ jid: olga, name: 'Ольга', subscription: 'both' }])
  session().addMessage(fromOlga({ id: 'old', ts: 1000 }))
  session().removeChatLocal(olga)
  session().pruneRoster([petr])
  session().addMessage(fromOlga({ id: 'new', ts: Date.now() + 1000 }))
  expect(contact(olga)).toMatchObject({ name: 'Ольга' })
  expect(isRosterContact(contact(olga))).toBe(false)
})

test('a removed chat stays away until something new is said in it', () => {
  session().setContacts([{ jid: olga, name: 'Ольга', subscription: 'both' }])
  session().addMessage(fromOlga({ id: 'old', ts: 1000, fromArchive: true }))
  session().addMessage(fromOlga({ id: 'live', ts: 2000 }))
  session().setActive(olga)
  session().removeChatLocal(olga)
  expect(session()).toMatchObject({ contacts: [], messages: {}, activeJid: null })
  expect(localStorage.getItem(`tremzor.noReturn.v1:${me}`)).toBe('{"olga@a.test":{"at":1000}}')

  session().setContacts([{ jid: olga, name: 'Оля', subscription: 'both' }]) // the roster, at the next start
  expect(session().addMessage(fromOlga({ id: 'live', ts: 2000, fromArchive: true }))).toBe(false)
  expect(session().addMessage(fromOlga({ id: 'copy', from: me, to: olga, mine: true, ts: 9000 }))).toBe(false)
  expect(session().addMessages(olga, [fromOlga({ id: 'older', ts: 500 })], 'archive')).toHaveLength(0)
  session().touchContact(olga, 'x', 1)
  expect(session().contacts).toEqual([])

  expect(session().addMessage(fromOlga({ id: 'new', ts: 3000 }))).toBe(true)
  expect(contact(olga)).toMatchObject({ name: 'Оля', subscription: 'both' })
  expect(localStorage.getItem(`tremzor.noReturn.v1:${me}`)).toBe('{}')
  const past = [
    fromOlga({ id: 'older', ts: 500 }),
    fromOlga({ id: 'old', ts: 1000 }),
    fromOlga({ id: 'live', ts: 2000 }),
  ]
  expect(session().addMessages(olga, past, 'archive')).toHaveLength(0)
})

test('the archive does not bring back a chat that an earlier version removed', () => {
  hideChat(me, olga, { at: 1000, ids: ['live'] })
  expect(session().addMessage(fromOlga({ id: 'live', ts: 2000, fromArchive: true }))).toBe(false)
  expect(session().addMessage(fromOlga({ id: 'new', ts: 2000, fromArchive: true }))).toBe(true)
})

test('whoever lost only his chat is the contact that he was, and comes back so', () => {
  session().setContacts([{ jid: olga, name: 'Ольга', subscription: 'both' }])
  session().removeChatLocal(olga)
  session().setContacts([{ jid: olga, name: olga }]) // my text to her, from another device
  session().setResourceOnline(`${olga}/phone`, true)
  const known = { name: 'Ольга', subscription: 'both', resources: [`${olga}/phone`] }
  expect(session().contacts).toEqual([])
  expect(personOf(olga)).toMatchObject(known)
  session().addMessage(fromOlga({ ts: Date.now() + 1000 }))
  expect(contact(olga)).toMatchObject({ ...known, lastPreview: 'Привет' })
})

test('a chat that another tab removed is listed here once, with what the roster tells since', () => {
  session().setContacts([{ jid: olga, name: 'Ольга', subscription: 'both' }])
  hideChat(me, olga, { at: 1000 })
  session().setContacts([{ jid: olga, name: 'Ольга', subscription: 'none' }])
  expect(rosterPeople(session())).toMatchObject([{ jid: olga, subscription: 'none' }])
})

test('a chat removed while offline ignores archived messages of the next minute', () => {
  vi.useFakeTimers({ now: 1_000_000 })
  onTestFinished(() => {
    vi.useRealTimers()
  })
  session().addMessage(fromOlga({}))
  session().setOffline({ clearJid: false })
  session().removeChatLocal(olga)
  expect(session().addMessage(fromOlga({ id: 'a', ts: 1_060_000, fromArchive: true }))).toBe(false)
  expect(session().addMessage(fromOlga({ id: 'b', ts: 1_060_001, fromArchive: true }))).toBe(true)
})

test('a removed group is left under its own nick, and its last presence does not bring it back', () => {
  const left: unknown[] = []
  onTestFinished(
    leaveMuc.connect((...args) => {
      left.push(args)
      return Promise.reject(new Error('offline'))
    }),
  )
  session().setContacts([{ jid: room, name: 'Семья', kind: 'group', mucNick: 'Ваня' }])
  session().removeChatLocal(room)
  session().setMucOccupant(room, 'Ваня', false)
  expect(left).toEqual([[room, 'Ваня']])
  expect(session().contacts).toEqual([])
})

test('a cabin is one whoever tells of it, and its texts are not counted among those of the chats', () => {
  const known: Record<string, (cabin: string) => void> = {
    bookmark: (jid) => session().setContacts([{ jid, name: 'Каюта', kind: 'group', mucNick: 'Ваня' }]),
    occupant: (jid) => session().setMucOccupant(jid, 'Пётр', true),
    archive: (jid) => session().setMamMeta(jid, { mamLoaded: true }),
    text: (jid) => session().touchContact(jid, 'Привет', 1000),
  }
  for (const [name, tell] of Object.entries(known)) {
    const cabin = `music-${name}@groups.test`
    tell(cabin)
    session().setContacts([{ jid: cabin, name: 'Каюта', kind: 'group' }])
    session().setMucJoined(cabin, true)
    session().addMessage(fromOlga({ from: cabin, mucNick: 'Пётр', ts: 2000 }))
    expect(contact(cabin)).toMatchObject({ kind: 'cabin', unread: 1 })
  }
  session().addMessage(fromOlga({ from: 'music-vera@a.test' }))
  expect(session().totalUnread()).toBe(1)
})

test('nothing is removed while a stored permission to recover its texts would stay', () => {
  onTestFinished(forgetMessageRecoveryAuthorization.connect(() => false))
  session().addMessage(fromOlga({}))
  const before = session().messages
  session().markMessageRetracted(olga, fromOlga({}))
  session().deleteMessageLocal(olga, fromOlga({}))
  session().clearChat(olga)
  session().removeChatLocal(olga)
  expect(session().messages).toBe(before)
  expect(contact(olga)).toBeDefined()
})

test('calls go to the usual programs of other people first, to further windows of this one last', () => {
  session().setContacts([{ jid: olga, name: 'Ольга' }])
  for (const device of ['tremzorchat.web.1', 'other', 'Conversations.x'])
    session().setResourceOnline(`${olga}/${device}`, true)
  session().setResourceOnline(olga, true)
  expect(contact(olga)?.resources).toEqual(['Conversations.x', 'other', 'tremzorchat.web.1'].map((d) => `${olga}/${d}`))
  session().setResourceOnline(`${olga}/Conversations.x`, false)
  expect(resourcesOf(olga)[0]).toBe(`${olga}/other`)
})

test('room members: one entry each with the highest role, and everyone but me is written to', () => {
  session().setMucOccupant(room, 'constructor', true, `${petr}/pc`)
  session().setMucMembers(room, [
    { jid: olga, nick: 'Ольга' },
    { jid: `${olga}/x`, nick: 'Оля', affiliation: 'owner' },
    { jid: me, affiliation: 'admin' },
    { jid: '' },
  ])
  expect(contact(room)?.mucMembers).toEqual([
    { jid: olga, nick: 'Оля', affiliation: 'owner' },
    { jid: me, affiliation: 'admin' },
  ])
  expect(session().getMucMemberBareJids(room)).toEqual([petr, olga])
  expect(session().resolveMucOccupantJid(room, 'Оля')).toBe(olga)
  expect(session().resolveMucOccupantJid(room, 'toString')).toBeUndefined()
  session().setMucOccupant(room, 'constructor', false)
  expect(session().mucOccupantResources).toEqual({})
})

test('whoever leaves the call is in no troubled link, and a repeated report changes nothing', () => {
  const link = (nick: string) => ({ nick, state: 'failed' as const })
  for (const nick of ['a', 'b', 'c']) session().setMucOccupant(room, nick, true)
  const untouched = session().contacts
  session().setMucCallState(room, 'a', false)
  expect(session().contacts).toBe(untouched)

  session().setMucCallState(room, 'a', true, false, [link('b'), link('c')])
  session().setMucCallState(room, 'b', true, false, [link('a')])
  session().setMucCallState(room, 'c', true, true)
  expect(contact(room)).toMatchObject({ callNicks: ['a', 'b', 'c'], callPreparingNicks: ['c'] })
  const before = session().contacts
  session().setMucCallState(room, 'b', true, false, [link('a')])
  expect(session().contacts).toBe(before)
  session().setMucCallState(room, 'b', false)
  expect(contact(room)).toMatchObject({ callNicks: ['a', 'c'], callVoicePairs: {} })
})

test('a chat that no list names keeps its unread count over a restart; a cleared or removed one begins anew', () => {
  const restart = () => {
    session().reset()
    session().setOnline(`${me}/pc`)
  }
  session().addMessage(fromOlga({}))
  restart()
  session().addMessage(fromOlga({ fromArchive: true }))
  expect(contact(olga)).toMatchObject({ unread: 1 })
  session().addMessage(fromOlga({ id: 'next', ts: 1500 }))
  expect(contact(olga)).toMatchObject({ unread: 2 })

  for (const [n, forget] of [session().clearChat, session().removeChatLocal].entries()) {
    forget(olga)
    restart()
    session().addMessage(fromOlga({ id: `after ${n}`, ts: 5000 + n }))
    expect(contact(olga)).toMatchObject({ unread: 1 })
  }
})

test.each([
  ['моя-семья@groups.test', 'Моя семья!', 'Моя семья!'],
  ['моя-семья@groups.test', 'Ольга', 'Семья'],
  ['моя-семья@groups.test', '', 'Семья'],
  ['music-1@groups.test', 'Вечер', 'Вечер'],
])('the subject names a cabin, and a group only where it leads to the same address: %s, "%s"', (jid, subject, name) => {
  session().setContacts([{ jid, name: 'Семья', kind: 'group' }])
  session().setRoomSubject(jid, subject)
  expect(contact(jid)).toMatchObject({ name, subject })
})
