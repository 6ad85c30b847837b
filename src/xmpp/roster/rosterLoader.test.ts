import { expect, test, vi } from 'vitest'
import { createRosterLoader } from '@/xmpp/roster/rosterLoader'

const fetchRoster = vi.hoisted(() => vi.fn())
vi.mock('@/xmpp/roster/roster', () => ({ fetchRoster }))

test('contacts that came too late are asked for once more, a second later', async () => {
  vi.useFakeTimers()
  fetchRoster.mockResolvedValueOnce(false).mockResolvedValueOnce(true)
  const load = createRosterLoader(() => true)
  expect(await load()).toBe(false)
  const second = load()
  await vi.advanceTimersByTimeAsync(999)
  expect(fetchRoster).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(await second).toBe(true)
  vi.useRealTimers()
})
