import { afterEach, expect, test, vi } from 'vitest'
import { onWindowModeChange, windowMode } from '@/core/window/windowMode'

afterEach(() => {
  delete window.tremzorchat
  vi.restoreAllMocks()
})

test('the shell decides while someone listens, the page otherwise', () => {
  let report = (_mode: string) => {}
  const stopShell = vi.fn()
  window.tremzorchat = {
    onWindowMode(listener) {
      report = listener
      return stopShell
    },
  }
  const heard = vi.fn()
  const stop = onWindowModeChange(heard)
  report('minimized')
  report('minimized')
  expect(heard).toHaveBeenCalledOnce()
  expect(windowMode()).toBe('minimized')
  stop()
  expect(stopShell).toHaveBeenCalledOnce()
  expect(windowMode()).toBe('shown')
})

test('without a shell the page tells when it is hidden', () => {
  const heard = vi.fn()
  const stop = onWindowModeChange(heard)
  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  document.dispatchEvent(new Event('visibilitychange'))
  document.dispatchEvent(new Event('visibilitychange'))
  expect(heard).toHaveBeenCalledOnce()
  expect(windowMode()).toBe('hidden')
  hidden.mockReturnValue(false)
  stop()
})
