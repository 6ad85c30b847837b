import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { cancelFocusTimer, focusTimerStore, snoozeFocusBreak, startFocusTimer } from '@/assistant/timers/focusTimer'
import { formatCountdown, formatDurationWords, formatTimerClock } from '@/assistant/timers/timerTexts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  cancelFocusTimer()
  vi.useRealTimers()
})
const state = () => focusTimerStore.getState().timer

test('a run ends in a break, which can be put off', () => {
  for (const minutes of [0, 181, 2.5, Number.NaN]) expect(startFocusTimer(minutes)).toBe(false)
  expect(startFocusTimer(25)).toBe(true)
  expect(startFocusTimer(5)).toBe(false)
  snoozeFocusBreak()
  expect(state()).toMatchObject({ phase: 'focus' })
  expect(formatCountdown(Date.now() + 25 * 60_000)).toBe('25:00')
  vi.advanceTimersByTime(25 * 60_000)
  expect(state()).toEqual({ kind: 'due' })
  snoozeFocusBreak()
  expect(state()).toMatchObject({ phase: 'snooze' })
  vi.advanceTimersByTime(5 * 60_000)
  expect(state()).toEqual({ kind: 'due' })
})

test.each([
  [59, '59 с', '0:59'],
  [90, '1 мин 30 с', '1:30'],
  [3600, '1 ч', '1:00:00'],
  [3725, '1 ч 2 мин 5 с', '1:02:05'],
  [0, '', '0:00'],
])('%d seconds are "%s" or %s', (seconds, words, clock) => {
  expect(formatDurationWords(seconds)).toBe(words)
  expect(formatTimerClock(seconds)).toBe(clock)
})
