import { detectPlatform } from '@/core/platform/detect'

/* What would be lost with the page: a talk, a recording that runs or rests, a file that the disk has no room for. */

let holds = 0

/** Leaving a web page loses it. A shell's window might no longer close if it asked. */
const askBeforeLeaving = (event: BeforeUnloadEvent) => event.preventDefault()

function count(change: 1 | -1): void {
  holds += change
  if (detectPlatform() !== 'web') return
  if (holds > 0) window.addEventListener('beforeunload', askBeforeLeaving)
  else window.removeEventListener('beforeunload', askBeforeLeaving)
}

/** The answer lets the page go again. */
export function holdPage(): () => void {
  let held = true
  count(1)
  return () => {
    if (held) count(-1)
    held = false
  }
}

/** Whether the page mustn't load anew by itself. */
export const isPageHeld = (): boolean => holds > 0
