import { drawPointSphere, type SpherePoints } from '@/look/backdrops/pointSphere'
import type { SkyInks } from '@/look/backdrops/skyInks'
import { addSegment, fillDisc, type Pen } from '@/look/canvas/shapes'

/** From where the arms start to how far they reach, in pixels. */
interface Whirl {
  x: number
  y: number
  inner: number
  reach: number
}

const TURNS = 5.4
const place = ({ x, y }: Whirl, angle: number, radius: number) =>
  [x + Math.cos(angle) * radius, y + 0.92 * Math.sin(angle) * radius] as const

function drawArms(context: Pen, whirl: Whirl, angle: number, mobile: boolean, { star, silver }: SkyInks): void {
  const [arms, steps, every] = mobile ? [4, 36, 4] : [8, 240, 2]
  const point = (arm: number, t: number) =>
    place(whirl, 0.95 * angle + (arm * 2 * Math.PI) / arms + TURNS * t, whirl.inner + t * t * whirl.reach)
  for (let arm = 0; arm < arms; arm++) {
    context.beginPath()
    for (let step = 0; step <= steps; step++) context.lineTo(...point(arm, step / steps))
    context.strokeStyle = `rgba(${silver}, 0.3)`
    context.lineWidth = mobile ? 1 : 1.2
    context.stroke()
    for (let step = 0; step < steps; step += every) {
      const t = step / steps
      const light = (0.4 + 0.6 * (0.5 + 0.5 * Math.sin(4 * angle + step))) * (1 - 0.28 * t)
      fillDisc(context, ...point(arm, t), mobile ? 1.1 : 1.4 + 1.2 * (1 - t), `rgba(${star}, ${light})`)
    }
  }
}

function drawStreaks(context: Pen, whirl: Whirl, angle: number, mobile: boolean, { gold }: SkyInks): void {
  for (let streak = 0; streak < (mobile ? 3 : 8); streak++) {
    const phase = 0.42 * angle + 0.125 * streak
    const way = phase - Math.floor(phase)
    const radius = whirl.inner + way * way * whirl.reach
    if (radius < whirl.inner + 8) continue
    const turn = 0.95 * angle + TURNS * way + 0.8 * streak
    const head = place(whirl, turn, radius)
    const tail = place(whirl, turn - 0.2, Math.max(whirl.inner, radius - 22))
    const fade = context.createLinearGradient(...head, ...tail)
    fade.addColorStop(0, `rgba(${gold}, 0.95)`)
    fade.addColorStop(1, `rgba(${gold}, 0)`)
    context.beginPath()
    addSegment(context, ...head, ...tail)
    context.strokeStyle = fade
    context.lineWidth = mobile ? 1.8 : 2.6
    context.stroke()
  }
}

/** Arms of light that wind inward; with points, around a planet made of them. */
export function drawVortex(
  context: Pen,
  { width, height, mobile }: { width: number; height: number; mobile: boolean },
  angle: number,
  inks: SkyInks,
  planet?: SpherePoints,
): void {
  const [x, y, radius] = [width / 2, 0.38 * height, 0.21 * Math.min(width, height)]
  const whirl = { x, y, inner: planet ? 1.06 * radius : 0, reach: 0.78 * Math.hypot(width, height) }
  drawArms(context, whirl, angle, mobile, inks)
  drawStreaks(context, whirl, angle, mobile, inks)
  if (planet) drawVortexPlanet(context, planet, { x, y, radius }, angle, inks)
}

/** The halo hides the arms behind it. */
function drawVortexPlanet(
  context: Pen,
  points: SpherePoints,
  ball: { x: number; y: number; radius: number },
  angle: number,
  inks: SkyInks,
): void {
  const { x, y, radius } = ball
  const halo = context.createRadialGradient(x, y, 0.72 * radius, x, y, 1.08 * radius)
  halo.addColorStop(0, `rgb(${inks.deep})`)
  halo.addColorStop(0.78, `rgb(${inks.deep})`)
  halo.addColorStop(1, `rgba(${inks.deep}, 0)`)
  fillDisc(context, x, y, 1.08 * radius, halo)
  drawPointSphere(context, points, ball, angle, inks)
}
