import { log } from '@/core/log/logger'
import { askPersistentStorage } from '@/core/platform/persistentStorage'
import { signal } from '@/core/signal'
import { isStandalone } from '@/settings/install/installPlace'
import { initWebServiceWorker } from '@/settings/updates/webUpdate'

/** What browsers other than the iPhone's offer before they install a page. */
interface InstallPromptEvent extends Event {
  prompt(): Promise<unknown>
  userChoice: Promise<{ outcome: 'accepted' | 'dismissed' }>
}

/** Kept for when the user asks for it. */
let deferredInstallPrompt: InstallPromptEvent | null = null
const listeners = signal()

function hold(prompt: InstallPromptEvent | null): void {
  deferredInstallPrompt = prompt
  listeners.tell()
}

export const onInstallStateChange = listeners.subscribe

export const canPromptInstall = (): boolean => deferredInstallPrompt !== null

/** Whether the user installed the page. */
export async function promptInstall(): Promise<boolean> {
  if (!deferredInstallPrompt) return false
  try {
    await deferredInstallPrompt.prompt()
    const { outcome } = await deferredInstallPrompt.userChoice
    log.info('app', 'установка PWA', { outcome })
    if (outcome !== 'accepted') return false
    hold(null)
    return true
  } catch (error) {
    log.warn('app', 'окно установки не открылось', error)
    return false
  }
}

let watching = false

/** Follows what the browser says of installing the page. Shells have nothing to install. */
export function initInstallWatch(): void {
  if (!__WEB_SHELL__ || watching) return
  watching = true
  void initWebServiceWorker()
  window.addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault()
    hold(event as InstallPromptEvent)
  })
  window.addEventListener('appinstalled', () => {
    hold(null)
    void askPersistentStorage()
  })
  if (isStandalone()) void askPersistentStorage()
}
