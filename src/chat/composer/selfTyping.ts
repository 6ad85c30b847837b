import { isMobileShell } from '@/core/platform/detect'

const IDLE_MS = 1400

let idle: ReturnType<typeof setTimeout> | undefined

/** Tells the title bar that the user is typing. */
export function setSelfTyping(on: boolean): void {
  if (isMobileShell()) return
  const { dataset } = document.documentElement
  clearTimeout(idle)
  if (!on) delete dataset.selfTyping
  else {
    dataset.selfTyping = '1'
    idle = setTimeout(() => setSelfTyping(false), IDLE_MS)
  }
}
