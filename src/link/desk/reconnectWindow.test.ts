import { beforeEach, expect, test, vi } from 'vitest'
import { deskRoleFor } from '@/link/desk/deskRole'
import { acceptsDeskSignal, ReconnectWindow } from '@/link/desk/reconnectWindow'

const told: string[] = []
const window = new ReconnectWindow({
  retry: (attempt) => told.push(`${Date.now() / 1000}: ${attempt}`),
  expire: () => told.push(`${Date.now() / 1000}: over`),
})

beforeEach(() => {
  vi.useFakeTimers({ now: 0 })
  told.length = 0
  window.stop()
})

test('a lost connection is tried six times, counts from its first loss and is given up after 30 s', () => {
  window.drop()
  vi.advanceTimersByTime(2000)
  window.drop()
  expect([window.lostAt, window.canResume()]).toEqual([0, true])
  vi.advanceTimersByTime(30_000)
  expect(told).toEqual(['1.5: 1', '6.5: 2', '11.5: 3', '16.5: 4', '21.5: 5', '26.5: 6', '30: over'])
  window.back()
  expect([window.expired, window.canResume()]).toEqual([true, false])
  window.stop()
  expect(window.canResume()).toBe(true)
})

test('a connection that came back is left alone', () => {
  window.drop()
  vi.advanceTimersByTime(2000)
  window.back()
  vi.advanceTimersByTime(60_000)
  expect(told).toEqual(['1.5: 1'])
})

test('signals count for the running session, and no later than 30 s after the loss', () => {
  const signal = { samePeer: true, sessionSid: 'a', packetSid: 'a', lostAt: null, now: 50_000 }
  expect(acceptsDeskSignal(signal)).toBe(true)
  expect(acceptsDeskSignal({ ...signal, lostAt: 20_001 })).toBe(true)
  for (const wrong of [{ samePeer: false }, { packetSid: 'b' }, { sessionSid: '', packetSid: '' }, { lostAt: 20_000 }])
    expect(acceptsDeskSignal({ ...signal, ...wrong })).toBe(false)
})

test('both sides agree on who shows the screen', () => {
  const kinds = ['windows', 'android', 'web']
  const other = { host: 'watch', watch: 'host', files: 'files' }
  for (const own of kinds)
    for (const peer of kinds)
      for (const caller of [true, false])
        expect(deskRoleFor(peer, own, !caller)).toBe(other[deskRoleFor(own, peer, caller)])
  expect(deskRoleFor('windows', 'windows', true)).toBe('watch')
  expect(deskRoleFor('windows', 'web', true)).toBe('host')
})
