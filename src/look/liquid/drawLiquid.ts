import { fillDisc, type Pen } from '@/look/canvas/shapes'
import type { ThemeSnapshot } from '@/look/canvas/themeSnapshot'
import { type Liquid, liquidShape } from '@/look/liquid/liquid'

export type LiquidInks = Pick<ThemeSnapshot['palette'], 'gold' | 'goldLight' | 'black'>

const BUBBLES = [
  { x: 19, radius: 1.6 },
  { x: 43, radius: 1 },
  { x: 29, radius: 1.2 },
]

/** What is inside the glass. */
export function drawLiquid(context: Pen, liquid: Liquid, { gold, goldLight, black }: LiquidInks): void {
  const { front, back, line, bubbles } = liquidShape(liquid)
  context.globalAlpha = 0.35
  context.fillStyle = gold.css
  context.fill(new Path2D(back))

  context.globalAlpha = 1
  const depth = context.createLinearGradient(0, 29, 0, 62)
  depth.addColorStop(0, goldLight.css)
  depth.addColorStop(1, gold.css)
  context.fillStyle = depth
  context.fill(new Path2D(front))
  context.strokeStyle = goldLight.css
  context.lineWidth = 1.4
  context.stroke(new Path2D(line))

  context.globalAlpha = 0.35
  for (const [index, { x, radius }] of BUBBLES.entries()) fillDisc(context, x, bubbles[index]!, radius, black.css)

  // The glass, to the middle of its edge, which lies over this. What `clip` cuts has no smooth edge in a worker.
  context.globalAlpha = 1
  context.globalCompositeOperation = 'destination-in'
  context.beginPath()
  context.roundRect(5.5, 4.5, 53, 55, 11.5)
  context.fill()
  context.globalCompositeOperation = 'source-over'
}
