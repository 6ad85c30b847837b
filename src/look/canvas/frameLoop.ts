export interface Frames {
  /** Frames a second with full and with light motion. */
  fps: { full: number; light: number }
  /** @param seconds since the last frame, at most 0.05 */
  draw: (seconds: number, light: boolean) => void
  /** Motion ended, or can't begin: draw the picture as it rests. */
  rest?: () => void
}

const LONGEST_STEP_S = 0.05
/** Screens come a little early at times: waiting for the next one would halve the rate. */
const TOLERANCE_MS = 1

const root = () => document.documentElement

/** Draws frames for as long as the element can be seen and the user wants motion. The answer ends that. */
export function animate(element: Element, { fps, draw, rest }: Frames): () => void {
  const still = matchMedia('(prefers-reduced-motion: reduce)')
  let onScreen = false
  let frame: number | undefined
  let last = 0

  const step = (now: number) => {
    frame = requestAnimationFrame(step)
    const light = root().dataset.motion === 'light'
    if (now - last < 1000 / (light ? fps.light : fps.full) - TOLERANCE_MS) return
    const seconds = Math.min(LONGEST_STEP_S, (now - last) / 1000)
    last = now
    draw(seconds, light)
  }
  const stop = () => {
    if (frame !== undefined) cancelAnimationFrame(frame)
    frame = undefined
  }
  const decide = () => {
    const moves = onScreen && !document.hidden && !still.matches && root().dataset.motion !== 'off'
    if (moves === (frame !== undefined)) return
    if (moves) frame = requestAnimationFrame(step)
    else {
      stop()
      rest?.()
    }
  }

  const seen = new IntersectionObserver((entries) => {
    onScreen = entries.at(-1)?.isIntersecting ?? false
    decide()
  })
  const setting = new MutationObserver(decide)
  seen.observe(element)
  setting.observe(root(), { attributeFilter: ['data-motion'] })
  still.addEventListener('change', decide)
  document.addEventListener('visibilitychange', decide)
  return () => {
    stop()
    seen.disconnect()
    setting.disconnect()
    still.removeEventListener('change', decide)
    document.removeEventListener('visibilitychange', decide)
  }
}
