import { strokeEllipse } from '@/look/backdrops/scenes/ellipses'
import type { SceneView } from '@/look/backdrops/scenes/scene'
import { fillDisc, fillShadedBall, type Pen } from '@/look/canvas/shapes'

/** Radius and width in planet radii. */
const SATURN_RINGS = [
  { radius: 1.23, width: 0.055, colour: 'rgba(191, 176, 152, 0.43)' },
  { radius: 1.43, width: 0.18, colour: 'rgba(223, 190, 133, 0.73)' },
  { radius: 1.65, width: 0.1, colour: 'rgba(244, 219, 180, 0.75)' },
  { radius: 1.81, width: 0.075, colour: 'rgba(206, 189, 165, 0.59)' },
]

function drawBands(context: Pen, radius: number): void {
  context.save()
  context.beginPath()
  context.arc(0, 0, radius, 0, 2 * Math.PI)
  context.clip()
  for (let row = -3; row <= 3; row++) {
    context.fillStyle = row % 2 ? 'rgba(224, 180, 126, 0.18)' : 'rgba(116, 77, 65, 0.2)'
    context.fillRect(-radius, 0.245 * radius * row, 2 * radius, 0.1 * radius)
  }
  context.restore()
}

/** Saturn in its rings, which rock slowly, and a moon. */
export function drawSaturnScene(context: Pen, { size, time }: SceneView): void {
  context.rotate(-0.38)
  const planet = 0.43 * size
  const flat = 0.27 + 0.05 * Math.sin(0.23 * time)
  const drawRings = (half: 'far' | 'near') => {
    for (const { radius, width, colour } of SATURN_RINGS)
      strokeEllipse(context, [radius * planet, radius * planet * flat], half, colour, width * planet)
  }
  drawRings('far')
  fillShadedBall(context, 0, 0, planet, '#edc891', '#543b3b')
  drawBands(context, planet)
  drawRings('near')
  const moon = 0.55 + 0.29 * time
  fillDisc(context, 0.99 * size * Math.cos(moon), 0.28 * size * Math.sin(moon), 0.105 * planet, '#d1976c')
}
