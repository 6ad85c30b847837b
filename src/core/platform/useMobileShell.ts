import { useSyncExternalStore } from 'react'
import { isMobileShell } from '@/core/platform/detect'

/** The answer ends the subscription. */
export function onResize(listener: () => void): () => void {
  window.addEventListener('resize', listener)
  return () => window.removeEventListener('resize', listener)
}

/** Whether the phone layout is on; a plain page changes with its width. */
export const useMobileShell = (): boolean => useSyncExternalStore(onResize, isMobileShell)
