import { afterEach, beforeEach, expect, test } from 'vitest'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { control } from '@/xmpp/ports'
import { parseReactions, toggleReaction } from '@/xmpp/sending/reactions'
import { plug } from '@/xmpp/testing/plug'

const me = 'anna@kavinta.test'
const peer = 'boris@kavinta.test'
const mine = () => useSession.getState().getMyReactions(peer, 'm1')

const sent: Element[] = []
beforeEach(() => {
  sent.length = 0
  setXmpp({ send: (message: Element) => Promise.resolve(void sent.push(message)) } as unknown as XmppClient)
  useSession.getState().setOnline(`${me}/desk`)
  useSession.getState().addMessage({ id: 'm1', from: peer, to: me, body: 'Привет', ts: 1, mine: false })
})
afterEach(() => {
  setXmpp(null)
  useSession.getState().reset()
})

test('sends the whole own set sealed; an empty one takes everything back', async () => {
  plug(control.seal, (kind, to, type, child) => Promise.resolve([xml('sealed', { kind, to, type }, child)]))
  await toggleReaction(`${peer}/phone`, 'm1', '🔥')
  await toggleReaction(peer, 'm1', '👍')
  expect(mine()).toEqual(['🔥', '👍'])
  await toggleReaction(peer, 'm1', '🔥')
  await toggleReaction(peer, 'm1', '👍')
  expect(mine()).toEqual([])

  const texts = sent.map((message) =>
    message.getChild('sealed')?.getChild('reactions')?.getChildren('reaction').join(''),
  )
  const reaction = (emoji: string) => `<reaction>${emoji}</reaction>`
  expect(texts).toEqual([reaction('🔥'), reaction('🔥') + reaction('👍'), reaction('👍'), ''])
  expect(sent[0]!.getChild('sealed')!.attrs).toEqual({ kind: 'reactions', to: peer, type: 'chat' })
  expect(sent.every((message) => message.getChild('no-store', NS.HINTS))).toBe(true)
})

test('a reaction that cannot be sealed disappears again', async () => {
  const failed = expect(toggleReaction(peer, 'm1', '🔥')).rejects.toThrow()
  expect(mine()).toEqual(['🔥'])
  await failed
  expect(mine()).toEqual([])
  expect(sent).toEqual([])
})

test('nothing leaves after the session changed meanwhile', async () => {
  plug(control.seal, () => {
    setXmpp({} as XmppClient)
    return Promise.resolve([])
  })
  await expect(toggleReaction(peer, 'm1', '🔥')).rejects.toThrow('Сеанс сменился')
  expect(mine()).toEqual([])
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
  expect(parseReactions(message({ xmlns: NS.REACTIONS }))).toBeNull()
  expect(parseReactions(message({ xmlns: 'urn:other', id: 'm1' }))).toBeNull()
})
