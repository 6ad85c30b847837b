import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { announce } from '@/core/appBus'
import { awaitsReview, beginReview } from '@/xmpp/rooms/roomReview'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('what waits for a list of people leaves a while after the last decision, though the list stays open', () => {
  const room = 'club@groups.kavinta.test'
  const decide = () => announce('tremzor-room-recipients', { account: '', room, recipients: [] })
  const close = beginReview(room)
  vi.advanceTimersByTime(60_000) // the list is being read
  for (const _ of 'two') {
    expect(awaitsReview(room)).toBe(true)
    decide()
    vi.advanceTimersByTime(14_000)
  }
  expect(awaitsReview(room)).toBe(true)
  vi.advanceTimersByTime(1000)
  expect(awaitsReview(room)).toBe(false)
  decide()
  expect(awaitsReview(room)).toBe(true)
  close()
  expect(awaitsReview(room)).toBe(false)
})
