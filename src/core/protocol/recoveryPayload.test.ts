import { expect, test } from 'vitest'
import {
  encodeRecoveryReplacement,
  readRecoveryContent,
  RECOVERY_PREFIX,
  strictBareJid,
  type RecoveryReplacement,
} from '@/core/protocol/recoveryPayload'

const replacement: RecoveryReplacement = {
  type: 'replacement',
  messageId: 'm1',
  body: 'Привет',
  media: { name: '', mime: 'image/png', kind: 'image' },
  reply: { id: 'm0', body: '', from: 'olga@a.test' },
}

test('a replacement is read as it was written, keys in their order', () => {
  const { reply, ...others } = replacement
  const text = encodeRecoveryReplacement({ reply, ...others })
  expect(text).toBe(RECOVERY_PREFIX + JSON.stringify(replacement))
  expect(readRecoveryContent(text)).toEqual(replacement)
})

test.each([
  ['a further key', { ...replacement, extra: 1 }],
  ['a request with a body', { type: 'request', messageId: 'm1', body: 'x' }],
  ['an empty body', { ...replacement, body: '' }],
  ['a body over the limit in bytes', { ...replacement, body: 'я'.repeat(32_769) }],
  ['an unknown media kind', { ...replacement, media: { name: '', mime: '', kind: 'gif' } }],
  ['media without a type', { ...replacement, media: { name: '', kind: 'image' } }],
  ['a quoted author with a device', { ...replacement, reply: { id: 'm0', body: '', from: 'olga@a.test/pc' } }],
  ['a blank in the id', { ...replacement, messageId: 'm 1' }],
  ['a message of the Signal mode', { ...replacement, messageId: 'signal-chat-0f8fad5b-d9cb-469f-a165-70867728950e' }],
])('refuses %s', (_, content) => {
  expect(readRecoveryContent(RECOVERY_PREFIX + JSON.stringify(content))).toBeNull()
  expect(() => encodeRecoveryReplacement(content as RecoveryReplacement)).toThrow('OMEMO_RECOVERY_INVALID_CONTENT')
})

test.each([
  ['Olga@A.test/pc', 'olga@a.test'],
  ['olga@a@b', undefined],
  ['olga', undefined],
  ['ol ga@a.test', undefined],
  ['olga@a.test\u0085', undefined],
])('the strict address of %j', (jid, bare) => expect(strictBareJid(jid)).toBe(bare))
