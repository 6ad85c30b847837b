import { afterEach, expect, test, vi } from 'vitest'
import { claimNonce } from '@/crypto/control/replayGuard'

afterEach(() => void vi.useRealTimers())

test('remembers each nonce for ten minutes, and frequent kinds leave room for calls', () => {
  vi.useFakeTimers({ now: 0 })
  const claim = (kind: 'geo' | 'call', nonce: number) => claimNonce('me@a.test', kind, 'bob@a.test', String(nonce))
  for (let nonce = 0; nonce < 2048; nonce++) expect(claim('geo', nonce)).toBe(true)
  expect(claim('geo', 2048)).toBe(false)
  expect(claim('call', 1)).toBe(true)
  expect(claim('call', 1)).toBe(false)
  vi.setSystemTime(600_001)
  expect(claim('geo', 2048)).toBe(true)
  expect(claim('call', 1)).toBe(true)
})
