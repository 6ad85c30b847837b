import { platformBridge } from '@/core/platform/bridgeTypes'

/** "minimized" is known in the desktop shell only. */
export type WindowMode = 'shown' | 'hidden' | 'minimized'

const listeners = new Set<() => void>()
/** What the shell said last, while anyone listens. */
let desktopWindowMode: WindowMode | undefined
let stopWindowModeWatch: (() => void) | undefined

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
    for (const listener of listeners) listener()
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

/** Hears every change of `windowMode`. */
export function onWindowModeChange(listener: () => void): () => void {
  listeners.add(listener)
  if (typeof window !== 'undefined') stopWindowModeWatch ??= startWindowModeWatch()
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    stopWindowModeWatch?.()
    stopWindowModeWatch = undefined
  }
}
