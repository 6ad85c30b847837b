import { afterEach, expect, test, vi } from 'vitest'
import { claimNonce } from '@/crypto/control/replayGuard'

afterEach(() => void vi.useRealTimers())

test('remembers each nonce for ten minutes, and whoever sends too many leaves room for his calls and for others', () => {
  vi.useFakeTimers({ now: 0 })
  const claim = (kind: 'geo' | 'call', nonce: number, sender = 'bob@a.test') =>
    claimNonce('me@a.test', kind, sender, String(nonce))
  for (let nonce = 0; nonce < 2048; nonce++) expect(claim('geo', nonce)).toBe(true)
  expect(claim('geo', 2048)).toBe(false)
  expect(claim('geo', 1, 'eve@a.test')).toBe(true)
  expect(claim('geo', 1, 'eve@a.test')).toBe(false)
  expect(claim('call', 1)).toBe(true)
  expect(claim('call', 1)).toBe(false)
  vi.setSystemTime(600_001)
  expect(claim('geo', 2048)).toBe(true)
  expect(claim('call', 1)).toBe(true)
})
