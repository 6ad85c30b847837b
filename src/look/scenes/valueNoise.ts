import { fract } from '@/look/scenes/scenePoints'

const smooth = (share: number) => share * share * (3 - 2 * share)
const hash = (a: number, b: number) => fract(Math.sin(a * 127.1 + b * 311.7) * 43758.5453)

/** Hills and valleys from 0 to 1, always the same ones. */
export function valueNoise2d(x: number, y: number): number {
  const [ix, iy] = [Math.floor(x), Math.floor(y)]
  const [sx, sy] = [smooth(fract(x)), smooth(fract(y))]
  const row = (at: number) => hash(ix, at) + (hash(ix + 1, at) - hash(ix, at)) * sx
  return row(iy) * (1 - sy) + row(iy + 1) * sy
}
