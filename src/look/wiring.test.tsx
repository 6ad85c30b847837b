import { expect, test } from 'vitest'
import { showToast, toastRoot } from '@/core/notify/toast'
import { wireLook } from '@/look/wiring'
import { resetAccountState } from '@/xmpp/session/accountReset'

test('a notice that stays until it is read isn’t left for the next account', () => {
  wireLook()
  showToast('Вы вошли ещё на одном устройстве.', { sticky: true })
  resetAccountState()
  expect(toastRoot().textContent).toBe('')
})
