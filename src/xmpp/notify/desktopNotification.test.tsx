import { expect, test, vi } from 'vitest'
import { ensureNotifyPermission } from '@/xmpp/notify/desktopNotification'

test('the question about notifications waits for a press, and comes once', async () => {
  const requestPermission = vi.fn(() => Promise.resolve('default'))
  vi.stubGlobal('Notification', { permission: 'default', requestPermission })
  const userActivation = { isActive: false }
  Object.defineProperty(navigator, 'userActivation', { value: userActivation, configurable: true })
  await ensureNotifyPermission()
  expect(requestPermission).not.toHaveBeenCalled()
  userActivation.isActive = true
  await ensureNotifyPermission()
  await ensureNotifyPermission()
  expect(requestPermission).toHaveBeenCalledOnce()
})
