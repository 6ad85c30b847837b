import { expect, test } from 'vitest'
import { isRevocation, readGrant } from '@/calls/voice/voiceStanzas'
import { xml } from '@/xmpp/client/createXmppClient'

const TOKEN = '0123456789ab-cdef'
const voice = (change: Record<string, string> = {}) =>
  xml('voice', { xmlns: 'urn:tremzor:voice-owner:1', v: '1', request: 'r1', token: TOKEN, ttl: '60', ...change })

test.each([
  ['the grant', [voice()], undefined, TOKEN],
  ['the same token again', [voice()], TOKEN, TOKEN],
  ['another token', [voice()], 'another-token-1', null],
  ['another request', [voice({ request: 'r2' })], undefined, null],
  ['another time to live', [voice({ ttl: '600' })], undefined, null],
  ['a token of 11 characters', [voice({ token: '0123456789a' })], undefined, null],
  ['a token with an underscore', [voice({ token: '0123456789a_' })], undefined, null],
  ['two at once', [voice(), voice()], undefined, null],
])('a grant is read: %s', (_case, children, held, token) => {
  expect(readGrant(xml('iq', {}, ...children), 'r1', held)).toBe(token)
})

test.each([
  ['before any grant', 'headline', {}, undefined, true],
  ['of the token held', 'headline', {}, TOKEN, true],
  ['of another token', 'headline', {}, 'another-token-1', false],
  ['of another request', 'headline', { request: 'r2' }, TOKEN, false],
  ['in a chat message', 'chat', {}, TOKEN, false],
])('a revocation: %s', (_case, type, change, held, revoked) => {
  expect(isRevocation(xml('message', { type }, voice({ state: 'revoked', ...change })), 'r1', held)).toBe(revoked)
})
