import { expect, test } from 'vitest'
import { MESSAGE_ACTION_PREFIX } from '@/core/protocol/hiddenBody'
import { encodeMessageAction, parseMessageAction } from '@/xmpp/actions/messageActionPayload'

test('an edit and a retraction are read as they were written', () => {
  const edit = { v: 1, kind: 'edit', targetId: 'm1', body: 'Исправлено' } as const
  const retract = { v: 1, kind: 'retract', targetId: 'x'.repeat(512) } as const
  for (const action of [edit, retract]) expect(parseMessageAction(encodeMessageAction(action))).toEqual(action)
  expect(parseMessageAction('{"v":1}')).toBeUndefined()
})

test.each([
  [{ v: 2, kind: 'retract', targetId: 'm1' }],
  [{ v: 1, kind: 'edit', targetId: 'm1', body: ' ' }],
  [{ v: 1, kind: 'edit', targetId: 'm1' }],
  [{ v: 1, kind: 'retract', targetId: 'm1', body: 'x' }],
  [{ v: 1, kind: 'retract', targetId: 'm1', more: true }],
  [{ v: 1, kind: 'retract', targetId: 'x'.repeat(513) }],
  [{ v: 1, kind: 'toString', targetId: 'm1' }],
  [[]],
])('refuses %j', (action) => {
  expect(() => parseMessageAction(MESSAGE_ACTION_PREFIX + JSON.stringify(action))).toThrow('Invalid message action')
})
