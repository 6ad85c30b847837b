import { beforeEach, expect, test } from 'vitest'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { applyAction, applyModeration } from '@/xmpp/actions/applyAction'
import { encryption } from '@/xmpp/ports'
import { plug } from '@/xmpp/testing/plug'

const [room, boris, mallory] = ['club@groups.a.test', 'boris@a.test', 'mallory@a.test']
const session = () => useSession.getState()
const said = (id: string, author: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  from: room,
  to: room,
  body: id,
  ts: 1,
  mine: false,
  mucNick: author.split('@', 1)[0]!,
  encrypted: true,
  authenticatedSender: author,
  ...more,
})
const parsed = (msg: ChatMessage, change: object) => ({
  kind: 'action' as const,
  msg,
  wantsReceipt: false,
  wantsMarkable: false,
  fullFrom: '',
  ...change,
})
const gone = () => messagesWith(room).map(({ mucNick, retracted }) => `${mucNick} ${retracted ? 'gone' : 'there'}`)

beforeEach(() => {
  localStorage.clear()
  useChatPrefs.setState({ byJid: {} })
  useSession.setState(useSession.getInitialState(), true)
  session().setOnline('anna@a.test/1')
  session().setContacts([{ jid: room, name: 'Клуб', kind: 'group' }])
  session().addMessage(said('m1', boris, { body: 'Тайна', ts: 2, stanzaIds: [{ by: room, id: 'S1' }] }))
})

const inClear = { encrypted: false, authenticatedSender: undefined }
test.each<[string, ChatMessage]>([
  ['an encrypted text', said('S1', mallory)],
  ['a text in the clear', said('S1', mallory, inClear)],
])('%s under the same id protects nothing from its author or a moderator', (_case, decoy) => {
  session().addMessage(decoy)
  applyAction(room, parsed(said('r1', mallory), { retraction: { targetId: 'm1' } }))
  expect(gone()).toEqual(['boris there', 'mallory there'])
  applyAction(room, parsed(said('r2', boris), { retraction: { targetId: 'S1' } }))
  expect(gone()).toEqual(['boris gone', 'mallory there'])
})

test('a text in the clear in the author’s name protects nothing in a private chat either', () => {
  const inPrivate = { from: boris, to: 'anna@a.test', mucNick: undefined }
  session().addMessage(said('m2', boris, inPrivate))
  session().addMessage(said('x', boris, { ...inPrivate, ...inClear, stanzaIds: [{ by: mallory, id: 'm2' }] }))
  applyAction(boris, parsed(said('r1', boris, inPrivate), { retraction: { targetId: 'm2' } }))
  expect(messagesWith(boris).map(({ id, retracted }) => [id, retracted])).toEqual([
    ['m2', true],
    ['x', undefined],
  ])
})

test('a refused device, like a stolen phone, changes only what it wrote itself', () => {
  plug(encryption.isRefusedWriting, (_sender, device) => device === 7)
  const stolen = { senderDevice: 7, ts: 3 }
  session().addMessage(said('m2', boris, stolen))
  const edit = (id: string, replaceId: string, more = stolen) =>
    applyAction(room, parsed(said(id, boris, more), { correction: { replaceId } }))
  edit('e1', 'm1')
  edit('e2', 'm2')
  applyAction(room, parsed(said('r1', boris, stolen), { retraction: { targetId: 'm1' } }))
  expect(messagesWith(room).map(({ body }) => body)).toEqual(['Тайна', 'e2'])
  edit('e1', 'm1', { senderDevice: 8, ts: 4 }) // another device's edit may have any id
  expect(messagesWith(room)[0]!.body).toBe('e1')
})

test('a moderator removes the text to which the room gave the id', () => {
  session().addMessage(said('S1', mallory))
  applyModeration(room, 'S1')
  expect(gone()).toEqual(['boris gone', 'mallory there'])
})

test('an edit that the archive holds twice is taken once', () => {
  const edit = (id: string, ts: number, fromArchive = true) =>
    applyAction(room, parsed(said(id, boris, { ts }), { correction: { replaceId: 'm1' } }), { fromArchive })
  for (const fromArchive of [false, true]) {
    edit('e1', 3, fromArchive)
    edit('e2', 4, fromArchive)
  }
  edit('e1', 5)
  expect(messagesWith(room)[0]).toMatchObject({ body: 'e2', takenEdits: ['e1', 'e2'] })
})

test.each([
  ['alone comes again', { editedAt: 5 }, ['e3']],
  ['is followed by the newer one again, in a text of an earlier version', {}, ['e3', 'e4', 'e3']],
])('after a restart an older edit that %s changes nothing', (_case, more, read) => {
  session().addMessage(said('m2', boris, { ts: 3, body: 'e4', edited: true, takenEdits: ['e4'], ...more }))
  for (const id of read)
    applyAction(room, parsed(said(id, boris, { ts: Number(id[1]) + 1 }), { correction: { replaceId: 'm2' } }), {
      fromArchive: true,
    })
  expect(messagesWith(room)[1]?.body).toBe('e4')
})

test('a text that is taken back while it is unread leaves the count, once; one that was read changes nothing', () => {
  const unread = () => session().totalUnread()
  const hear = (id: string, ts: number) => session().addMessage(said(id, boris, { ts }))
  const takeBack = (id: string) => applyAction(room, parsed(said(`r-${id}`, boris), { retraction: { targetId: id } }))
  session().markRead(room)
  hear('m2', 3)
  hear('m3', 4)
  hear('m4', 5)
  takeBack('m1')
  expect(unread()).toBe(3)
  takeBack('m3')
  takeBack('m3')
  expect(unread()).toBe(2)

  // A page that keeps no history reads both again after its next start.
  session().reset()
  session().setOnline('anna@a.test/1')
  session().setContacts([{ jid: room, name: 'Клуб', kind: 'group' }])
  for (const [place, id] of ['m1', 'm2', 'm3', 'm4'].entries()) session().addMessage(said(id, boris, { ts: place + 2 }))
  takeBack('m3')
  expect(unread()).toBe(2)
  applyModeration(room, 'm4')
  expect(unread()).toBe(1)
})

const direct = { from: boris, to: 'anna@a.test', mucNick: undefined }
const closed = (id: string, ts: number) =>
  said(id, boris, { ...direct, ts, body: '🔒', encrypted: false, omemoError: true, authenticatedSender: undefined })

test('a stolen phone can’t hide what its owner’s new one wrote, by taking its id', () => {
  session().addMessage(closed('m7', 3))
  applyAction(boris, parsed(said('m7', boris, { ...direct, ts: 4 }), { retraction: { targetId: 'nothing' } }))
  session().addMessage(said('m7', boris, { ...direct, ts: 3, body: 'Телефон украли' }))
  expect(messagesWith(boris).map(({ body }) => body)).toEqual(['Телефон украли'])
})

test('an edit that is made once more, by two devices, undoes no newer one', () => {
  session().addMessage(said('m2', boris, { ...direct, ts: 2 }))
  session().addMessage(closed('ed1', 3))
  const edit = (id: string, ts: number, body: string) =>
    applyAction(boris, parsed(said(id, boris, { ...direct, ts, body }), { correction: { replaceId: 'm2' } }))
  edit('ed2', 4, 'Новое')
  edit('ed1', 8, 'Новое')
  edit('ed1', 9, 'Прежнее')
  expect(messagesWith(boris).map(({ body }) => body)).toEqual(['Новое'])
})
