// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest'
import type { ChatMessage } from '@/core/session/chatMessage'
import { RECOVERY_VALID_MS, storeAuthorization } from '@/crypto/recovery/authorizations'
import { getMessageRecoveryState, requestToRepeat, selectRecoverableMessage } from '@/crypto/recovery/recoveryState'
import { setDeviceTrust } from '@/crypto/trust/deviceTrust'

const me = 'me@kavinta.test'
const boris = 'boris@kavinta.test'
const locked: ChatMessage = { id: 'm1', from: boris, to: me, body: '🔒', ts: 1, mine: false, omemoError: true }
const MINUTE = 60_000

afterEach(() => void vi.useRealTimers())

test('what nobody answers is asked for again after 5, 10, 20, 40 minutes and so on, for a week', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const start = Date.now()
  const expiresAt = start + RECOVERY_VALID_MS
  const ask = () => storeAuthorization(me, { peer: boris, messageId: 'm1', requestedAt: Date.now(), expiresAt })
  const repeated: number[] = []
  ask()
  while (getMessageRecoveryState(locked) === 'waiting') {
    vi.setSystemTime(Date.now() + MINUTE)
    if (!requestToRepeat(locked)) continue
    repeated.push((Date.now() - start) / MINUTE)
    ask()
  }
  expect(repeated).toEqual([5, 10, 20, 40, 80, 160, 320, 640, 1280, 2560, 5120])
  expect(getMessageRecoveryState(locked)).toBe('idle') // and may be asked for anew
})

test('what a stolen phone wrote in the user’s name isn’t said again by this device', () => {
  const own: ChatMessage = { id: 'm2', from: me, to: boris, body: 'Одолжи', ts: Date.now() + 1000, mine: true }
  const mayBeSaid = (senderDevice: number) =>
    selectRecoverableMessage(me, boris, 'm2', [{ ...own, senderDevice }]) !== undefined
  setDeviceTrust(me, 7, 'untrusted')
  expect([mayBeSaid(7), mayBeSaid(8)]).toEqual([false, true])
})
