import { answerWithin } from '@/core/answerWithin'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { signal } from '@/core/signal'

const LOOK_EVERY_MS = 500
/** Every other capture waits behind this one. */
const PATIENCE_MS = 5000

let holds = 0
const listeners = signal()

/** Whether a screen is being captured. */
export const desktopCaptureHeld = (): boolean => holds > 0

export const onDesktopCaptureHold = listeners.subscribe

function count(change: 1 | -1): void {
  const before = desktopCaptureHeld()
  holds += change
  if (desktopCaptureHeld() !== before) listeners.tell()
}

export interface CaptureHold {
  /** The shell's token; null when it gave none. */
  ready: Promise<unknown> | undefined
  /** Ends the hold as soon as no picture of the stream is live. */
  finish(stream: MediaStream | null | undefined): void
}

/** Tells the shell and the rest of the program that a capture begins. */
export function holdDesktopCapture(): CaptureHold {
  const answer = (async () => platformBridge()?.treDesktopHoldCapture?.())().then(
    (token) => token ?? null,
    () => null,
  )
  count(1)
  let released = false
  const release = () => {
    if (released) return
    released = true
    count(-1)
    void answer.then((token) => token !== null && platformBridge()?.treDesktopReleaseCapture?.(token)).catch(() => {}) // the shell ends a forgotten hold by itself
  }
  return {
    ready: answerWithin<unknown>(PATIENCE_MS, () => answer, null),
    finish(stream) {
      const pictures = stream?.getVideoTracks() ?? []
      const look = () => {
        if (pictures.some(({ readyState }) => readyState === 'live')) return
        clearInterval(timer)
        for (const track of pictures) track.removeEventListener('ended', look)
        release()
      }
      const timer = setInterval(look, LOOK_EVERY_MS) // a track that the program stops tells nobody
      for (const track of pictures) track.addEventListener('ended', look)
      look()
    },
  }
}
