import { expect, it, vi } from 'vitest'
import { clearLegacyShuttleServer } from '@/domvara/rooms/clearLegacyShuttleServer'

it('removes the old key once, and minds no storage that refuses', () => {
  const removeItem = vi.fn(() => {
    throw new Error('no storage')
  })
  clearLegacyShuttleServer({ removeItem })
  clearLegacyShuttleServer({ removeItem })
  expect(removeItem.mock.calls).toEqual([['tremzor.channels.server']])
})
