import { platformBridge } from '@/core/platform/bridgeTypes'
import { nativePlugin } from '@/core/platform/nativeRuntime'

interface AppPlugin {
  addListener(event: 'resume', listener: () => void): Promise<{ remove(): Promise<void> }>
}

/** Calls back when the system wakes the program: after the computer slept, or the app lay in the background. */
export function onAppResume(listener: () => void): () => void {
  const stopDesktop = platformBridge()?.onOsResume?.(listener)
  const android = nativePlugin<AppPlugin>('App')?.addListener('resume', listener)
  android?.catch(() => {}) // the page's own visibility tells nearly as much
  return () => {
    stopDesktop?.()
    android?.then((subscription) => subscription.remove()).catch(() => {})
  }
}
