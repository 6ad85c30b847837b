/** What isn't a finite number counts as 0. */
export const clampUnit = (x: number): number => (Number.isFinite(x) ? Math.min(1, Math.max(0, x)) : 0)

/** From 0 to 1 without a jolt at either end: the one fade of the dancers. */
export function smootherStep(x: number): number {
  const c = clampUnit(x)
  return c ** 3 * (c * (6 * c - 15) + 10)
}

/** A little brisker at its ends than `smootherStep`. */
export function cubicStep(x: number): number {
  const c = clampUnit(x)
  return c * c * (3 - 2 * c)
}

/** 1 between two moments; it rises for `width` after the first and falls for as long before the second. */
export const beatWindow = (at: number, from: number, to: number, width = 0.35): number =>
  smootherStep((at - from) / width) * smootherStep((to - at) / width)

/** The remainder that is never below 0; 0 for what isn't a finite number. */
export function wrap(value: number, length: number): number {
  const rest = value % length
  return rest < 0 ? rest + length : rest || 0
}

export type MoveEase = 'smooth' | 'linear' | 'snap' | 'hold' | 'bounce'

const eases: Record<MoveEase, (t: number) => number> = {
  smooth: smootherStep,
  linear: (t) => t,
  /** Sets off slowly and arrives at once. */
  snap: (t) => smootherStep(t * t),
  /** Stays, and moves at the last moment. */
  hold: (t) => smootherStep((t - 0.82) / 0.18),
  /** Arrives early and gives way once more. */
  bounce: (t) =>
    t < 0.82 ? smootherStep(t / 0.82) : 1 - 0.11 * Math.sin(Math.PI * smootherStep((t - 0.82) / 0.18)) ** 2,
}

export const applyEase = (t: number, ease: MoveEase = 'smooth'): number => eases[ease](t)
