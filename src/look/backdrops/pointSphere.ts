import { fibonacciPoint } from '@/look/canvas/particles'
import { fillDisc, type Pen } from '@/look/canvas/shapes'
import type { SkyInks } from '@/look/backdrops/skyInks'

export type SpherePoints = readonly (readonly [x: number, y: number, z: number])[]

const TILT = 0.55

export const backdropSpherePoints = (count: number): SpherePoints =>
  Array.from({ length: count }, (_, i) => fibonacciPoint(i, count))

/** A see-through ball of points that turns about its leaning axis. */
export function drawPointSphere(
  context: Pen,
  points: SpherePoints,
  ball: { x: number; y: number; radius: number },
  angle: number,
  { highlight, silver }: SkyInks,
): void {
  const [sin, cos, sinTilt, cosTilt] = [Math.sin(angle), Math.cos(angle), Math.sin(TILT), Math.cos(TILT)]
  for (const [x, y, z] of points) {
    const turned = x * sin + z * cos
    const height = y * cosTilt - turned * sinTilt
    const depth = y * sinTilt + turned * cosTilt
    const size = (1.7 / (2.4 + depth)) * ball.radius
    const colour = `rgba(${depth > 0.35 ? highlight : silver}, ${0.18 + 0.28 * (depth + 1)})`
    fillDisc(context, ball.x + (x * cos - z * sin) * size, ball.y + height * size, 0.7 + 0.7 * (depth + 1), colour)
  }
}
