import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { noteHeardFrom, onSilence } from '@/xmpp/client/onSilence'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a wait ends on a line that is silent, and not on one that still brings what was said before', () => {
  const client = {}
  const ends = { silent: vi.fn(), slow: vi.fn() }
  onSilence({}, 15_000, ends.silent)
  onSilence(client, 15_000, ends.slow)
  for (let n = 0; n < 20; n++) {
    noteHeardFrom(client)
    vi.advanceTimersByTime(4000)
  }
  expect(ends.silent).toHaveBeenCalledOnce()
  expect(ends.slow).not.toHaveBeenCalled()
  vi.advanceTimersByTime(10_000)
  expect(ends.slow).toHaveBeenCalledOnce()
})
