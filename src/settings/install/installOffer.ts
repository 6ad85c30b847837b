import { useSyncExternalStore } from 'react'
import { log } from '@/core/log/logger'
import { signal } from '@/core/signal'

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

const onInstallStateChange = listeners.subscribe

const canPromptInstall = (): boolean => deferredInstallPrompt !== null

export const useInstallOffer = (): boolean => useSyncExternalStore(onInstallStateChange, canPromptInstall)

/** Whether the user installed the page. */
export async function promptInstall(): Promise<boolean> {
  if (!deferredInstallPrompt) return false
  try {
    await deferredInstallPrompt.prompt()
    const { outcome } = await deferredInstallPrompt.userChoice
    log.info('app', 'установка PWA', { outcome })
    hold(null) // a browser answers only once, and offers anew by itself
    return outcome === 'accepted'
  } catch (error) {
    log.warn('app', 'окно установки не открылось', error)
    return false
  }
}

/** From the start on: the browser offers it as soon as the page is there. */
export function holdInstallOffer(): void {
  window.addEventListener('beforeinstallprompt', (event) => {
    event.preventDefault()
    hold(event as InstallPromptEvent)
  })
  window.addEventListener('appinstalled', () => hold(null))
}
