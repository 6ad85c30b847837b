/** The surface of the liquid in the passport's glass, in a box of 64 by 64. */
export interface Wave {
  phase: number
  tilt: number
  amplitude: number
}

/** The wave in front, and the one behind it that follows a little later. */
export const STILL_WAVES: readonly [Wave, Wave] = [
  { phase: 0, tilt: 0, amplitude: 1.4 },
  { phase: 1.7, tilt: 0, amplitude: 1.6 },
]

export const wavesOf = ({ phase, tilt, amplitude }: Wave): readonly [Wave, Wave] => [
  { phase, tilt, amplitude },
  { phase: -0.73 * phase + 1.7, tilt: 0.7 * tilt, amplitude: 0.85 * amplitude },
]

const STEPS = 24
const LEVEL = 31

/** The line of the surface, as an SVG path. */
export function surfaceLine({ phase, tilt, amplitude }: Wave, level = LEVEL): string {
  const points = Array.from({ length: STEPS + 1 }, (_, step) => {
    const across = step / STEPS
    const swell = Math.sin(2 * Math.PI * across + phase) + 0.23 * Math.sin(4 * Math.PI * across - 0.7 * phase)
    const y = level + tilt * (2 * across - 1) + amplitude * swell
    return `${(5 + 54 * across).toFixed(2)} ${y.toFixed(2)}`
  })
  return `M${points.join('L')}`
}

/** Everything below a surface. */
export const liquidBelow = (line: string): string => `${line}L59 62L5 62Z`

export const BACK_LEVEL = LEVEL - 2
