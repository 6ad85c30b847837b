import { onWindowModeChange, windowMode } from '@/core/window/windowMode'
import { onBeat, onScreenFrames } from '@/look/canvas/beat'
import { isMotionLight, isMotionOff, reducedMotion } from '@/look/canvas/motion'

export interface Frames {
  /** Frames a second with full and with light motion; without it, as many as the screen shows. */
  fps?: { full: number; light: number }
  /** In seconds; after a longer wait the picture goes on as if no more had passed. */
  longestStep?: number
  /**
   * A picture that another thread draws answers when that is done.
   * @param seconds since the last frame
   */
  draw: (seconds: number, light: boolean) => Promise<void> | void
  /** Motion ended: draw the picture as it rests. */
  rest?: () => void
  /** What doesn't still it: the user's setting, or the system's wish for less motion neither. */
  despite?: 'setting' | 'everything'
}

/** Tells whenever the element may have begun or ceased to be seen and to move. The answer ends that. */
export function onMotion(element: Element, tell: (moves: boolean) => void, despite?: Frames['despite']): () => void {
  const still = reducedMotion()
  let onScreen = false
  const mayMove = () => despite === 'everything' || (!still.matches && (despite === 'setting' || !isMotionOff()))
  const decide = () => tell(onScreen && windowMode() === 'shown' && mayMove())
  const seen = new IntersectionObserver((entries) => {
    onScreen = entries.at(-1)?.isIntersecting ?? false
    decide()
  })
  const setting = new MutationObserver(decide)
  const stopWindowMode = onWindowModeChange(decide)
  seen.observe(element)
  setting.observe(document.documentElement, { attributeFilter: ['data-motion'] })
  still.addEventListener('change', decide)
  return () => {
    seen.disconnect()
    setting.disconnect()
    stopWindowMode()
    still.removeEventListener('change', decide)
  }
}

/** Draws frames for as long as the element can be seen and may move. The answer ends that. */
export function animate(element: Element, { fps, longestStep = 0.05, draw, rest, despite }: Frames): () => void {
  /** Frames a second, 0 for the screen's own; none while it rests. */
  let rate: number | undefined
  let halt = () => {}
  let last = 0
  let restUntil = 0

  /** The picture rests as long as its frame took: a busy device has better things to do. */
  const restAfter = (begin: number) => {
    restUntil = 2 * performance.now() - begin
  }
  const step = (now: number) => {
    const begin = performance.now()
    if (begin < restUntil || now <= last) return
    const seconds = Math.min(longestStep, (now - last) / 1000)
    last = now
    const elsewhere = draw(seconds, isMotionLight())
    if (elsewhere) {
      restUntil = Infinity
      void elsewhere.then(() => restAfter(begin))
    } else setTimeout(() => restAfter(begin)) // by then the browser has painted
  }
  const decide = (moves: boolean) => {
    const wanted = moves ? (fps?.[isMotionLight() ? 'light' : 'full'] ?? 0) : undefined
    if (wanted === rate) return
    halt()
    rate = wanted
    if (wanted === undefined) return rest?.()
    last = performance.now() // it goes on where it stopped
    halt = wanted ? onBeat(wanted, step) : onScreenFrames(step)
  }

  const stop = onMotion(element, decide, despite)
  return () => {
    halt()
    stop()
  }
}
