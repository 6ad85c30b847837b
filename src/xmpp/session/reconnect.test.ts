import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  clearReconnectTimer,
  hurryReconnects,
  resetReconnectAttempts,
  scheduleReconnect,
  setIntentionalStop,
  setLastLogin,
} from '@/xmpp/client/sessionRuntime'
import { decideReconnect } from '@/xmpp/session/connect'

const login = { user: 'anna', password: 'secret', domain: 'kavinta.test', url: '' }

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(Math, 'random').mockReturnValue(0)
  setIntentionalStop(false)
  setLastLogin(login)
  resetReconnectAttempts()
})
afterEach(() => {
  clearReconnectTimer()
  setLastLogin(null)
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test.each([
  ['waits longer after each failure, up to a minute, and never gives up', 0, [2, 6, 14, 30, 62, 122, 182]],
  ['tries often while a place in a talk is kept, and then as ever', 7000, [2, 4, 6, 8, 10, 14, 22, 38, 70, 130]],
])('%s', async (_what, hurryMs, expected) => {
  const start = Date.now()
  hurryReconnects(start + hurryMs)
  const tries: number[] = []
  scheduleReconnect(() => {
    tries.push((Date.now() - start) / 1000)
    return Promise.reject(new Error('no line'))
  })
  await vi.advanceTimersByTimeAsync(182_000)
  expect(tries).toEqual(expected)
})

test('stops for good when the session is ended on purpose', async () => {
  const reconnect = vi.fn(() => Promise.resolve())
  scheduleReconnect(reconnect)
  setIntentionalStop(true)
  setIntentionalStop(false)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(reconnect).not.toHaveBeenCalled()
})

const idle = { intentionalStop: false, hasLogin: true, inFlight: 0, conn: 'reconnecting' } as const
test.each([
  ['run', idle],
  ['defer', { ...idle, inFlight: 1 }],
  ['skip', { ...idle, conn: 'online' }],
  ['skip', { ...idle, hasLogin: false }],
  ['skip', { ...idle, intentionalStop: true, inFlight: 1 }],
] as const)('a kick means "%s" with %o', (decision, state) => expect(decideReconnect(state)).toBe(decision))
