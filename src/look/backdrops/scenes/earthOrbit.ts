import type { SceneView } from '@/look/backdrops/scenes/scene'
import { strokeEllipse } from '@/look/backdrops/scenes/ellipses'
import { fillShadedBall, type Pen } from '@/look/canvas/shapes'

/** In Earth radii, north up. */
const CONTINENTS = [
  'M-.86 -.34C-.72 -.74 -.28 -.96 .02 -.86C.1 -.7 -.12 -.66 -.08 -.52C-.02 -.4 -.3 -.4 -.32 -.26C-.3 -.08 -.5 -.2 -.86 -.34Z',
  'M-.3 .02C-.12 -.08 .1 .04 .26 .2C.2 .42 .06 .44 .02 .62C-.02 .8 -.12 .88 -.16 .7C-.14 .46 -.4 .3 -.3 .02Z',
]
const CLOUDS = ['M-.84 .08C-.44 -.08 -.1 .12 .44 -.02', 'M.02 -.42C.3 -.36 .5 -.5 .84 -.34']

function drawEarth(context: Pen, radius: number, time: number): void {
  fillShadedBall(context, 0, 0, radius, '#5b9ecf', '#112345')
  context.save()
  context.beginPath()
  context.arc(0, 0, radius, 0, 2 * Math.PI)
  context.clip()
  context.rotate(0.46)
  context.scale(radius, radius)
  context.fillStyle = 'rgba(123, 184, 159, 0.66)'
  for (const outline of CONTINENTS) context.fill(new Path2D(outline))
  context.strokeStyle = 'rgba(220, 244, 255, 0.49)'
  context.lineWidth = 0.045
  context.lineCap = 'round'
  const sway = 0.13 * Math.sin(0.22 * time)
  for (const [index, streak] of CLOUDS.entries()) {
    const shift = index === 0 ? sway : -sway
    context.translate(0, shift)
    context.stroke(new Path2D(streak))
    context.translate(0, -shift)
  }
  context.restore()
  strokeEllipse(context, [radius, radius], 'whole', 'rgba(151, 221, 255, 0.56)', 1)
}

/** The Earth, and a craft that passes before and behind it. */
export function drawEarthOrbitScene(
  context: Pen,
  { size, time, tint }: SceneView,
  drawCraft: (context: Pen) => void,
): void {
  context.rotate(-0.46)
  const orbit = [0.79 * size, 0.22 * size] as const
  const angle = 0.7 + 0.23 * time
  const [x, y] = [orbit[0] * Math.cos(angle), orbit[1] * Math.sin(angle)]
  const craft = () => {
    context.save()
    context.translate(x, y)
    context.rotate(0.25 + 0.28 * Math.sin(angle))
    context.scale(size / 170, size / 170)
    drawCraft(context)
    context.restore()
  }
  strokeEllipse(context, orbit, 'far', `rgba(${tint}, 0.28)`, 1)
  if (y < 0) craft()
  drawEarth(context, 0.39 * size, time)
  strokeEllipse(context, orbit, 'near', `rgba(${tint}, 0.62)`, 1)
  if (y >= 0) craft()
}
