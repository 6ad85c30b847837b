import { expect, onTestFinished, test, vi } from 'vitest'
import { restoreProfile } from '@/shell/login/restoreProfile'

test('a database that never answers keeps the login form away for half a minute, not for each of its records', async () => {
  vi.useFakeTimers()
  vi.stubGlobal('indexedDB', { open: () => ({}) })
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  localStorage.setItem('tremzorchat-account', JSON.stringify({ user: 'anna', domain: '' }))
  const update = vi.fn()
  void restoreProfile(update, () => true)
  await vi.advanceTimersByTimeAsync(30_000)
  expect(update).toHaveBeenCalledWith(expect.objectContaining({ login: 'anna' }))
  expect(update).toHaveBeenLastCalledWith({ profileLoaded: true })
})
