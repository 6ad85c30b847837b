import { askPersistentStorage } from '@/core/platform/persistentStorage'
import { isStandalone } from '@/settings/install/installPlace'
import { initWebServiceWorker } from '@/settings/updates/webUpdate'

let watching = false

/** Follows the page's way onto the device. Shells have nothing to install. */
export function initInstallWatch(): void {
  if (!__WEB_SHELL__ || watching) return
  watching = true
  void initWebServiceWorker()
  window.addEventListener('appinstalled', () => void askPersistentStorage())
  if (isStandalone()) void askPersistentStorage()
}
