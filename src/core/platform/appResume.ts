import { platformBridge } from '@/core/platform/bridgeTypes'
import { nativePlugin } from '@/core/platform/nativeRuntime'

interface AppPlugin {
  addListener(event: 'resume' | 'pause', listener: () => void): Promise<{ remove(): Promise<void> }>
}

/** Calls back when the system wakes the program: after the computer slept, or the app lay in the background. */
export function onAppResume(listener: () => void): () => void {
  const stopDesktop = platformBridge()?.onOsResume?.(listener)
  const stopAndroid = onAndroid('resume', listener)
  return () => {
    stopDesktop?.()
    stopAndroid()
  }
}

/** Calls back when a phone puts the app to sleep, from which it may not wake again. */
export const onAppPause = (listener: () => void): (() => void) => onAndroid('pause', listener)

function onAndroid(event: 'resume' | 'pause', listener: () => void): () => void {
  const added = nativePlugin<AppPlugin>('App')?.addListener(event, listener)
  added?.catch(() => {}) // the page's own visibility tells nearly as much
  return () => void added?.then((subscription) => subscription.remove()).catch(() => {})
}
