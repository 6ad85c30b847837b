import type { SkyInks } from '@/look/backdrops/skyInks'
import { fillDisc, type Pen } from '@/look/canvas/shapes'

interface Particle {
  angle: number
  /** In disk radii. */
  radius: number
  height: number
  speed: number
}

const [SIN_TILT, COS_TILT] = [Math.sin(0.35), Math.cos(0.35)]
const [SIN_TURN, COS_TURN] = [Math.sin(2.8), Math.cos(2.8)]

/** Sends particles around a dark centre, the inner ones faster. The answer draws what they do next. */
export function blackHole(
  count: number,
  hole: { x: number; y: number; size: number; themed: boolean },
): (context: Pen, seconds: number, inks: SkyInks) => void {
  const { x, y, size, themed } = hole
  const disk = 0.48 * size
  const particles = Array.from({ length: count }, (): Particle => ({
    angle: 2 * Math.PI * Math.random(),
    radius: 0.22 + 0.78 * Math.random() ** 2,
    height: (Math.random() - 0.5) * 0.08,
    speed: 0.75 + 0.5 * Math.random(),
  }))

  const project = ({ angle, radius, height }: Particle) => {
    const [flatX, flatY, flatZ] = [radius * disk * Math.cos(angle), height * disk, radius * disk * Math.sin(angle)]
    const tilted = flatY * COS_TILT + flatZ * SIN_TILT
    const depth = -flatY * SIN_TILT + flatZ * COS_TILT
    // On very large screens the nearest ones would otherwise fly through the viewer's eye.
    const near = 900 / Math.max(240, 900 + depth)
    return {
      x: x + (flatX * COS_TURN - tilted * SIN_TURN) * near,
      y: y + (flatX * SIN_TURN + tilted * COS_TURN) * near,
      depth,
      radius: Math.max(0.4, 1.4 * near),
      light: Math.max(0.25, 0.9 - (0.4 * (depth + disk)) / (2 * disk)),
    }
  }

  return (context, seconds, { star, highlight, tint }) => {
    for (const particle of particles)
      particle.angle += seconds * 0.55 * Math.sqrt(0.22 / Math.max(particle.radius, 0.12)) * particle.speed
    const seen = particles.map(project)
    for (const dot of seen)
      if (dot.depth >= 0)
        fillDisc(context, dot.x, dot.y, dot.radius, `rgba(${themed ? tint : star}, ${0.75 * dot.light})`)
    const radius = 0.07 * size
    const dark = context.createRadialGradient(x - 0.2 * radius, y - 0.25 * radius, 0.1 * radius, x, y, radius)
    dark.addColorStop(0, '#14141c')
    dark.addColorStop(0.7, '#06060b')
    dark.addColorStop(1, 'rgba(180, 180, 200, 0.18)')
    fillDisc(context, x, y, radius, dark)
    for (const dot of seen)
      if (dot.depth < 0) fillDisc(context, dot.x, dot.y, dot.radius, `rgba(${highlight}, ${0.9 * dot.light})`)
  }
}
