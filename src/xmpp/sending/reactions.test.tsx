import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import type { ChatMessage } from '@/core/session/chatMessage'
import { reactionsOf } from '@/core/session/reactions'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'
import { control, encryption } from '@/xmpp/ports'
import { parseReactions, toggleReaction } from '@/xmpp/sending/reactions'
import { markMucSendReady } from '@/xmpp/rooms/roomState'
import { plug } from '@/xmpp/testing/plug'

const me = 'anna@kavinta.test'
const peer = 'boris@kavinta.test'
const room = 'club@groups.kavinta.test'
const message: ChatMessage = { id: 'm1', from: peer, to: me, body: 'Привет', ts: 1, mine: false }
const mine = (chat = peer) => reactionsOf(messagesWith(chat)[0]!, me)

async function react(chat: string, to: ChatMessage, emoji: string): Promise<void> {
  toggleReaction(chat, to, emoji)
  await getTextOutbox().flush()
}

const sent: Element[] = []
/** What the server says to a ping behind each reaction. */
let answer: () => Promise<void>
let hear: (stanza: Element) => void
beforeEach(() => {
  getTextOutbox()
  markMucSendReady(room)
  plug(encryption.canEncrypt, () => true)
  sent.length = 0
  answer = () => Promise.resolve()
  const send = (message: Element) => Promise.resolve(void sent.push(message))
  const iqCaller = { request: () => answer() }
  const on = (_event: string, listener: typeof hear) => void (hear = listener)
  setXmpp({ send, iqCaller, streamManagement: {}, on, removeListener() {} } as unknown as XmppClient)
  useSession.getState().setOnline(`${me}/desk`)
  useSession.getState().addMessage(message)
})
afterEach(() => {
  getTextOutbox().clear()
  setXmpp(null)
  useSession.getState().reset()
})

test('sends the whole own set sealed; an empty one takes everything back', async () => {
  plug(control.seal, (kind, to, type, child) => Promise.resolve([xml('sealed', { kind, to, type }, child)]))
  await react(`${peer}/phone`, message, '🔥')
  await react(peer, message, '👍')
  expect(mine()).toEqual(['🔥', '👍'])
  await react(peer, message, '🔥')
  await react(peer, message, '👍')
  expect(mine()).toEqual([])

  const texts = sent.map((message) =>
    message.getChild('sealed')?.getChild('reactions')?.getChildren('reaction').join(''),
  )
  const reaction = (emoji: string) => `<reaction>${emoji}</reaction>`
  expect(texts).toEqual([reaction('🔥'), reaction('🔥') + reaction('👍'), reaction('👍'), ''])
  expect(sent[0]!.getChild('sealed')!.attrs).toEqual({ kind: 'reactions', to: peer, type: 'chat' })
  expect(sent.every((message) => message.getChild('store', NS.HINTS))).toBe(true)
})

test('where a group has two texts under one id, a reaction names the one that is meant by the room’s own', async () => {
  plug(control.seal, (_kind, _to, _type, child) => Promise.resolve([child]))
  const said = (mucNick: string, id: string): ChatMessage => {
    const stanzaIds = [{ by: room, id: `${mucNick} ${id}` }]
    return { id, from: room, to: room, body: id, ts: 1, mine: false, mucNick, stanzaIds }
  }
  const texts = [said('Борис', 'm1'), said('Спам', 'm1'), said('Борис', 'm2')]
  useSession.getState().setContacts([{ jid: room, name: 'Клуб', kind: 'group' }])
  useSession.getState().addMessages(room, texts, 'archive')
  for (const text of texts) await react(room, text, '🔥')
  // Under the nick of the first one too: of these two one goes by the room's id here, and on other devices the other.
  const again = { ...said('Борис', 'm2'), body: 'Спам', stanzaIds: [{ by: room, id: 's' }] }
  useSession.getState().addMessages(room, [again], 'archive')
  for (const text of messagesWith(room).filter(({ originId, id }) => (originId ?? id) === 'm2'))
    await react(room, text, '👍')
  const named = sent.map((stanza) => stanza.getChild('reactions')?.attrs.id)
  expect([named.slice(0, 3), new Set(named.slice(3))]).toEqual([
    ['Борис m1', 'Спам m1', 'm2'],
    new Set(['s', 'Борис m2']),
  ])
})

test('reactions on a dead line stay and go with the next connection: of each message only the newest set', async () => {
  plug(control.seal, (_kind, _to, _type, child) => Promise.resolve([child]))
  answer = () => Promise.reject(new Error('timeout'))
  for (const emoji of ['🔥', '👍', '🔥']) toggleReaction(peer, message, emoji)
  expect(mine()).toEqual(['👍'])
  useSession.setState({ conn: 'connecting' })
  await getTextOutbox().flush()
  expect(sent).toEqual([])
  answer = () => Promise.resolve()
  useSession.getState().setOnline(`${me}/desk`)
  await getTextOutbox().flush()
  expect(sent.map((stanza) => stanza.getChild('reactions')!.children.join(''))).toEqual(['<reaction>👍</reaction>'])
})

const returned = (reason: string) => () => {
  const { to, id } = sent.at(-1)!.attrs
  hear(xml('message', { type: 'error', from: to, id }, xml('error', {}, xml(reason))))
  return Promise.resolve()
}

test('whoever is away gets a reaction once he is seen', async () => {
  vi.useFakeTimers()
  plug(control.seal, (_kind, _to, _type, child) => Promise.resolve([child]))
  answer = returned('service-unavailable')
  await react(peer, message, '🔥')
  getTextOutbox().wakeWaiting() // as each new connection does
  await vi.advanceTimersByTimeAsync(600_000)
  expect([mine(), sent.length]).toEqual([['🔥'], 1])
  answer = () => Promise.resolve()
  getTextOutbox().noteSeen(`${peer}/phone`)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([sent.length, getTextOutbox().items()]).toEqual([2, []])
  getTextOutbox().noteReturned(sent[1]!.attrs.id!) // his device never came back for it
  await vi.advanceTimersByTimeAsync(10_000)
  expect(sent).toHaveLength(3)
  vi.useRealTimers()
})

test('where a group takes no reaction it disappears again', async () => {
  plug(control.seal, (_kind, _to, _type, child) => Promise.resolve([child]))
  useSession.getState().setContacts([{ jid: room, name: 'Клуб', kind: 'group' }])
  const said = { ...message, from: room, to: room, mucNick: 'Борис' }
  useSession.getState().addMessages(room, [said], 'archive')
  answer = returned('forbidden')
  toggleReaction(room, said, '👍')
  expect(mine(room)).toEqual(['👍'])
  await getTextOutbox().flush()
  expect([mine(room), getTextOutbox().items()]).toEqual([[], []])
})

test.each([
  ['1700000000000', 1_700_000_000_000],
  ['Infinity', undefined], // stored beside the others' times, it would make them unreadable
  ['soon', undefined],
])('who says that his reaction counts since %s is believed only if that is a time', (at, expected) => {
  const reactions = xml('reactions', { xmlns: NS.REACTIONS, id: 'm1', at }, xml('reaction', {}, '🔥'))
  expect(parseReactions(xml('message', { from: peer }, reactions))!.at).toBe(expected)
})

test('reads each emoji once, and nothing without a target', () => {
  const emojis = [' 🔥 ', '🔥', '', '👍'].map((emoji) => xml('reaction', {}, emoji))
  const message = (attrs: Record<string, string>) =>
    xml('message', { from: `${peer}/phone` }, xml('reactions', { ...attrs }, ...emojis))
  expect(parseReactions(message({ xmlns: NS.REACTIONS, id: 'm1' }))).toEqual({
    toMessageId: 'm1',
    from: peer,
    emojis: ['🔥', '👍'],
  })
  const many = Array.from({ length: 500 }, (_, n) =>
    xml('reaction', {}, n ? String.fromCodePoint(0x1f400 + n) : '🔥'.repeat(100)),
  )
  const flood = xml('message', { from: peer }, xml('reactions', { xmlns: NS.REACTIONS, id: 'm1' }, ...many))
  expect(parseReactions(flood)!.emojis).toEqual(many.slice(1, 21).map((each) => each.text()))
  expect(parseReactions(message({ xmlns: NS.REACTIONS }))).toBeNull()
  expect(parseReactions(message({ xmlns: 'urn:other', id: 'm1' }))).toBeNull()
})
