import { platformBridge } from '@/core/platform/bridgeTypes'
import { signal } from '@/core/signal'

/** "minimized" is known in the desktop shell only. */
type WindowMode = 'shown' | 'hidden' | 'minimized'

/** What the shell said last, while anyone listens. */
let desktopWindowMode: WindowMode | undefined

export function windowMode(): WindowMode {
  if (desktopWindowMode) return desktopWindowMode
  return typeof document !== 'undefined' && document.hidden ? 'hidden' : 'shown'
}

function startWindowModeWatch(): () => void {
  let last = windowMode()
  const check = () => {
    const mode = windowMode()
    if (mode === last) return
    last = mode
    listeners.tell()
  }
  const stopShell = platformBridge()?.onWindowMode?.((mode) => {
    desktopWindowMode = mode === 'shown' || mode === 'minimized' ? mode : 'hidden'
    check()
  })
  document.addEventListener('visibilitychange', check)
  return () => {
    stopShell?.()
    document.removeEventListener('visibilitychange', check)
    desktopWindowMode = undefined
  }
}

const listeners = signal(() => (typeof window === 'undefined' ? () => {} : startWindowModeWatch()))

/** Hears every change of `windowMode`. */
export const onWindowModeChange = listeners.subscribe
