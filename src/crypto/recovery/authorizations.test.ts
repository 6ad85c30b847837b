// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest'
import {
  type Authorization,
  findAuthorization,
  forgetMessageRecoveryAuthorization,
  storeAuthorization,
} from '@/crypto/recovery/authorizations'

const ME = 'me@kavinta.test'
const KEY = `tremzor:message-recovery-authorizations:1:${encodeURIComponent(ME)}`
const HASH = 'ab'.repeat(32)
const now = Date.now()

const record = (n: number, more: Partial<Authorization> = {}): Authorization => ({
  peer: 'bob@kavinta.test',
  messageId: `m${n}`,
  requestedAt: now - 1000 + n,
  expiresAt: now + 60_000,
  ...more,
})

beforeEach(() => localStorage.clear())

test('keeps 256 open requests, and the newest 256 answered ones', () => {
  for (let n = 0; n < 256; n++) expect(storeAuthorization(ME, record(n))).toBe(true)
  expect(storeAuthorization(ME, record(256))).toBe(false)
  for (let n = 0; n < 256; n++) storeAuthorization(ME, record(n, { responseHash: HASH }))
  expect(storeAuthorization(ME, record(256, { responseHash: HASH }))).toBe(true)
  expect(findAuthorization(ME, 'bob@kavinta.test', 'm0')).toBeUndefined()
  expect(findAuthorization(ME, 'bob@kavinta.test', 'm1')).toBeDefined()
})

test.each([
  ['the account itself', { peer: ME }],
  ['an expired request', { expiresAt: now - 1 }],
  ['more than seven days', { expiresAt: now + 8 * 24 * 3_600_000 }],
  ['a wrong hash', { responseHash: 'no' }],
])('refuses %s', (_case, more) => {
  expect(storeAuthorization(ME, record(1, more))).toBe(false)
})

test('forgets one message or a whole chat, and says when it could not', () => {
  for (const n of [1, 2, 3]) storeAuthorization(ME, record(n))
  expect(forgetMessageRecoveryAuthorization(`${ME}/x`, 'bob@kavinta.test', ['m2'])).toBe(true)
  expect(findAuthorization(ME, 'bob@kavinta.test', 'm2')).toBeUndefined()
  expect(forgetMessageRecoveryAuthorization(ME, 'bob@kavinta.test')).toBe(true)
  expect(localStorage.getItem(KEY)).toBeNull()
  localStorage.setItem(KEY, 'damaged')
  expect(forgetMessageRecoveryAuthorization(ME, 'bob@kavinta.test')).toBe(false)
  expect(localStorage.getItem(KEY)).toBe('damaged')
})
