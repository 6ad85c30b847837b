/** Gets the time as `performance.now()` gives it. */
export type Step = (now: number) => void

const beats = new Map<number, Set<Step>>()

function begin(rate: number): Set<Step> {
  const steps = new Set<Step>()
  beats.set(rate, steps)
  const timer = setInterval(
    () => {
      const now = performance.now()
      for (const step of steps) step(now)
      if (steps.size > 0) return
      clearInterval(timer)
      beats.delete(rate)
    },
    Math.ceil(1000 / rate),
  )
  return steps
}

/**
 * Runs the step that many times a second; the answer ends that. Whoever asks for the screen's own frames has the browser
 * compose all of them, drawn or not. What moves on one beat costs one composed frame together.
 */
export function onBeat(rate: number, step: Step): () => void {
  const steps = beats.get(rate) ?? begin(rate)
  steps.add(step)
  return () => void steps.delete(step)
}

export function onScreenFrames(step: Step): () => void {
  let frame = requestAnimationFrame(function next(now) {
    frame = requestAnimationFrame(next)
    step(now)
  })
  return () => cancelAnimationFrame(frame)
}
