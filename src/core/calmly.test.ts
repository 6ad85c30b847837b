import { expect, test, vi } from 'vitest'
import { calmly } from '@/core/calmly'

test('the first request counts at once, and a flood of others once a second', () => {
  vi.useFakeTimers()
  const act = vi.fn()
  const ask = calmly(act)
  ask()
  expect(act).toHaveBeenCalledTimes(1)
  for (let i = 0; i < 90; i++) {
    vi.advanceTimersByTime(33)
    ask()
  }
  vi.advanceTimersByTime(5000)
  expect(act).toHaveBeenCalledTimes(4)
  vi.useRealTimers()
})
