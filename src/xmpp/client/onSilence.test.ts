import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { noteHeardFrom, onSilence } from '@/xmpp/client/onSilence'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a wait ends on a line that is silent, and not on one that still brings what was said before', async () => {
  const client = {}
  const ends = { silent: vi.fn(), slow: vi.fn(), lost: vi.fn() }
  const asked = vi.fn(() => new Promise(() => {}))
  onSilence({}, 15_000, ends.silent, asked)
  onSilence(client, 15_000, ends.slow, asked)
  onSilence(client, 15_000, ends.lost, () => Promise.resolve()) // what was said after it is there
  for (let n = 0; n < 20; n++) {
    noteHeardFrom(client)
    await vi.advanceTimersByTimeAsync(4000)
  }
  expect(ends.silent).toHaveBeenCalledOnce()
  expect(ends.lost).toHaveBeenCalledOnce()
  expect(ends.slow).not.toHaveBeenCalled()
  expect(asked).toHaveBeenCalledOnce()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(ends.slow).toHaveBeenCalledOnce()
})
