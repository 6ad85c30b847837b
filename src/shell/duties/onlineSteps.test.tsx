import { afterEach, expect, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { prepareDeviceWhenOnline } from '@/shell/duties/onlineSteps'

afterEach(() => {
  vi.unstubAllGlobals()
  useSession.getState().reset()
})

test('whoever writes waits once for what the browser says about notifications, not at each key', () => {
  const permission = vi.fn(() => 'denied')
  vi.stubGlobal('Notification', Object.defineProperty({}, 'permission', { get: permission }))
  useSession.getState().setOnline('anna@kavinta.test/here')
  prepareDeviceWhenOnline()
  for (const key of 'привет') window.dispatchEvent(new KeyboardEvent('keydown', { key }))
  expect(permission).toHaveBeenCalledOnce()
})
