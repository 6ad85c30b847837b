import type { Pen } from '@/look/canvas/shapes'

/** Strokes an orbit or ring around the origin: all of it, or the half behind or before what it surrounds. */
export function strokeEllipse(
  context: Pen,
  [wide, high]: readonly [wide: number, high: number],
  part: 'whole' | 'far' | 'near',
  colour: string,
  lineWidth: number,
): void {
  const from = part === 'far' ? Math.PI : 0
  const to = part === 'near' ? Math.PI : 2 * Math.PI
  context.beginPath()
  context.ellipse(0, 0, wide, high, 0, from, to)
  context.strokeStyle = colour
  context.lineWidth = lineWidth
  context.stroke()
}
