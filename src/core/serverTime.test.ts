import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { hasClockMoved, isServerTimeKnown, noteServerTime, readClocks, serverNow, steadyNow } from '@/core/serverTime'

const noon = Date.UTC(2026, 0, 15, 12)
beforeEach(() => void vi.useFakeTimers({ now: noon }))
afterEach(() => void vi.useRealTimers())

const DAY = 24 * 3_600_000

test.each([
  ['the same second', 0, 0],
  ['a clock that may be right', 2300, 0],
  ['a clock that may be right, the other way', -2000, 0],
  ['a fast clock', -60_000, -60_300],
  ['a slow clock', 125_000, 124_700],
  ['a server that is a day off', DAY + 1000, 0],
  ['a server that tells no time', NaN, 0],
])('%s', (_case, told, difference) => {
  const asked = readClocks()
  vi.advanceTimersByTime(300)
  noteServerTime(noon + told, asked)
  expect(serverNow() - Date.now()).toBe(difference)
  expect(isServerTimeKnown()).toBe(Math.abs(told) < DAY)
})

test('notices that the clock was set', () => {
  noteServerTime(noon, readClocks())
  vi.advanceTimersByTime(3_600_000)
  expect(hasClockMoved()).toBe(false)
  vi.setSystemTime(Date.now() - 60_000)
  expect(hasClockMoved()).toBe(true)
})

test('a pause ends in time, whether the clock is set back or the device sleeps, when only the clock goes on', () => {
  const began = steadyNow()
  vi.setSystemTime(Date.now() - 3 * 3_600_000)
  vi.advanceTimersByTime(60_000)
  expect(steadyNow() - began).toBe(60_000)
  vi.setSystemTime(Date.now() + 3_600_000)
  expect(steadyNow() - began).toBe(3_660_000)
})
