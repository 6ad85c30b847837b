/** The glass is a square of that side. */
export const GLASS_SIDE = 64

/** The liquid in the passport's glass. */
export interface Liquid {
  /** Of the waves, in radians. */
  phase: number
  /** How far the surface leans, and how fast that changes. */
  tilt: number
  velocity: number
  /** The lean that the pointer asks for. */
  target: number
  amplitude: number
}

export const STILL: Liquid = { phase: 0, tilt: 0, velocity: 0, target: 0, amplitude: 1.4 }

const within = (value: number, limit: number) => Math.max(-limit, Math.min(limit, value))

export function flow(liquid: Liquid, seconds: number, light: boolean): Liquid {
  const { target, phase, tilt } = liquid
  const velocity = (liquid.velocity + (target - tilt) * 52 * seconds) * Math.exp(-6.8 * seconds)
  return {
    target,
    velocity,
    tilt: within(tilt + velocity * seconds, 10),
    phase: phase + seconds * (light ? 0.75 : 1.35),
    amplitude: (light ? 1.2 : 2.2) + Math.min(1.8, Math.abs(velocity) * 0.035),
  }
}

/** Nobody stirs it, and it has come to rest but for its waves. */
export const isCalm = ({ target, tilt, velocity }: Liquid): boolean =>
  target === 0 && Math.abs(tilt) < 0.1 && Math.abs(velocity) < 0.1

/** Somebody knocks against the glass. */
export const kick = (liquid: Liquid, speed: number): Liquid => ({
  ...liquid,
  velocity: within(liquid.velocity + speed, 40),
})

/** @param across where the pointer is on the button, from 0 to 1 */
export const lean = (liquid: Liquid, across: number, moved: number): Liquid => ({
  ...liquid,
  target: within((across - 0.5) * 10 + 0.13 * moved, 7),
})

const STEPS = 24

function surface(phase: number, tilt: number, amplitude: number, level: number): string {
  const points = Array.from({ length: STEPS + 1 }, (_, step) => {
    const across = step / STEPS
    const swell = Math.sin(2 * Math.PI * across + phase) + 0.23 * Math.sin(4 * Math.PI * across - 0.7 * phase)
    const y = level + tilt * (2 * across - 1) + amplitude * swell
    return `${(5 + 54 * across).toFixed(2)} ${y.toFixed(2)}`
  })
  return `M${points.join('L')}`
}

const filled = (line: string) => `${line}L59 62L5 62Z`

/** The paths and the bubbles' heights that show the liquid. */
export function liquidShape({ phase, tilt, amplitude }: Liquid) {
  const line = surface(phase, tilt, amplitude, 31)
  const still = amplitude === STILL.amplitude
  const back = surface(-0.73 * phase + 1.7, 0.7 * tilt, still ? 1.6 : 0.85 * amplitude, 29)
  const bubbles = [0, 1, 2].map((bubble) => 44 + 4 * bubble + (still ? 0 : 2 * Math.sin(0.7 * phase + 2 * bubble)))
  return { line, front: filled(line), back: filled(back), bubbles }
}
