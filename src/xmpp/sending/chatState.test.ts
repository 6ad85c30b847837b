import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { createTypingController, sendChatState } from '@/xmpp/sending/chatState'

const sent: string[] = []
let peers = 0
let peer: string

beforeEach(() => {
  vi.useFakeTimers()
  sent.length = 0
  peer = `peer${++peers}@kavinta.test` // what was sent to a peer is remembered
  const send = (message: Element) => Promise.resolve(void sent.push(message.getChildElements()[0]!.name))
  setXmpp({ send } as unknown as XmppClient)
})
afterEach(() => {
  setXmpp(null)
  vi.useRealTimers()
})

test('says "composing" once, and "paused" three seconds after the last key', () => {
  const typing = createTypingController(peer)
  for (let key = 0; key < 5; key++) {
    typing.onInput()
    vi.advanceTimersByTime(2000)
  }
  expect(sent).toEqual(['composing'])
  vi.advanceTimersByTime(1000)
  expect(sent).toEqual(['composing', 'paused'])
  typing.onBlur()
  typing.dispose()
  expect(sent).toHaveLength(2)
})

test.each([
  ['a sent text', 'active', 'onSend'],
  ['a left field', 'paused', 'onBlur'],
  ['a left chat', 'inactive', 'dispose'],
] as const)('%s while typing says "%s", and no pause follows', (_case, state, event) => {
  const typing = createTypingController(peer)
  typing.onInput()
  typing[event]()
  vi.advanceTimersByTime(5000)
  expect(sent).toEqual(['composing', state])
})

test('repeats nothing within 1.5 s, and pauses only what was composing', async () => {
  for (const state of ['paused', 'composing', 'composing', 'paused'] as const)
    await sendChatState(`${peer}/phone`, state)
  expect(sent).toEqual(['composing', 'paused'])
  vi.advanceTimersByTime(1500)
  await sendChatState(peer, 'composing')
  expect(sent).toHaveLength(3)
})

test('rooms refuse chat states: none goes there', async () => {
  await sendChatState('club@groups.kavinta.test', 'composing')
  expect(sent).toEqual([])
})
