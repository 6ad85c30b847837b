import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { RecoveryRateLimiter } from '@/crypto/recovery/rateLimiter'

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

const claims = (limiter: RecoveryRateLimiter, count: number, peerOf: (n: number) => string) =>
  Array.from({ length: count }, (_, n) => limiter.claim('me', peerOf(n), `m${n}`)).filter(Boolean).length

test('a message is tried three times within ten minutes, with a pause between', () => {
  const limiter = new RecoveryRateLimiter()
  const tryAt = (ms: number) => {
    vi.setSystemTime(ms)
    return limiter.claim('me', 'bob', 'm')
  }
  expect([0, 14_999, 15_000, 30_000, 45_000, 630_000].map(tryAt)).toEqual([true, false, true, true, false, true])
})

test('twelve claims a minute for one person, forty-eight in all', () => {
  const limiter = new RecoveryRateLimiter()
  expect(claims(limiter, 20, () => 'bob')).toBe(12)
  expect(claims(limiter, 60, (n) => `p${n}`)).toBe(36)
  vi.setSystemTime(60_000)
  expect(claims(limiter, 60, (n) => `q${n}`)).toBe(48)
})
