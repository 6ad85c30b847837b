import type { SceneView } from '@/look/backdrops/scenes/scene'
import { fillDisc, fillShadedBall, type Pen } from '@/look/canvas/shapes'

const fraction = (value: number) => value - Math.floor(value)

const SUPERNOVA_FILAMENTS = Array.from({ length: 42 }, (_, i) => ({
  angle: i * 2.39996323,
  offset: fraction(i * 0.61803399),
  depth: 0.52 + ((7 * i) % 13) / 28,
  colour: i % 3 ? '254, 145, 112' : '142, 166, 255',
}))

function drawGlow(context: Pen, size: number): void {
  const glow = context.createRadialGradient(0, 0, 0, 0, 0, size)
  glow.addColorStop(0, 'rgba(251, 170, 142, 0.33)')
  glow.addColorStop(0.27, 'rgba(205, 87, 169, 0.16)')
  glow.addColorStop(0.63, 'rgba(106, 115, 196, 0.12)')
  glow.addColorStop(1, 'rgba(68, 87, 159, 0)')
  fillDisc(context, 0, 0, size, glow)
}

/** What is left of a star: threads that drift outward, brighten and fade. */
export function drawSupernovaScene(context: Pen, { size, time, sparse }: SceneView): void {
  drawGlow(context, size)
  for (const [index, { angle, offset, depth, colour }] of SUPERNOVA_FILAMENTS.entries()) {
    if (sparse && index % 2) continue
    const way = fraction(0.13 * time + offset)
    const reach = size * (0.2 + 0.8 * way) * depth
    const [dx, dy] = [reach * Math.cos(angle), reach * 0.73 * Math.sin(angle)]
    const curl = 0.11 * Math.sin(6 * angle + 0.32 * time)
    const ink = `rgba(${colour}, ${0.64 * Math.sin(Math.PI * way) ** 2})`
    context.beginPath()
    context.moveTo(0.63 * dx, 0.63 * dy)
    context.quadraticCurveTo(0.82 * dx - curl * dy, 0.82 * dy + curl * dx, dx, dy)
    context.strokeStyle = ink
    context.lineWidth = 0.6 + 0.85 * way
    context.stroke()
    fillDisc(context, dx, dy, 0.7, ink)
  }
  fillShadedBall(context, 0, 0, 0.031 * size, '#fff4db', '#a55691')
}
