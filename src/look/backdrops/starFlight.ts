import { setFields } from '@/core/setFields'
import type { SkyInks } from '@/look/backdrops/skyInks'
import { addSegment, type Pen } from '@/look/canvas/shapes'

interface Particle {
  /** Off the axis of flight. */
  x: number
  y: number
  /** 1 far away, 0 at the viewer. */
  z: number
  speed: number
  ink: 'highlight' | 'tint' | 'silver'
  /** Where it was drawn last. */
  trail?: readonly [x: number, y: number] | undefined
}

const INKS = ['highlight', 'tint', 'silver'] as const
const PASSED = 0.07

function comeAgain(particle: Particle): void {
  const [angle, distance] = [2 * Math.PI * Math.random(), 0.2 + 0.9 * Math.random()]
  setFields(particle, { x: Math.cos(angle) * distance, y: Math.sin(angle) * distance, z: 1, trail: undefined })
}

/** Flies through the stars, which leave short trails. The answer draws the next moment. */
export function starFlight(
  count: number,
  { width, height }: { width: number; height: number },
): (context: Pen, seconds: number, inks: SkyInks) => void {
  const particles = Array.from({ length: count }, (): Particle => ({
    x: (Math.random() - 0.5) * 2,
    y: (Math.random() - 0.5) * 2,
    z: Math.random(),
    speed: 0.6 + 0.8 * Math.random(),
    ink: INKS[Math.floor(3 * Math.random())]!,
  }))
  const [centreX, centreY, scale] = [width / 2, 0.42 * height, 0.9 * Math.min(width, height)]
  const outside = (x: number, y: number) => x < -20 || x > width + 20 || y < -20 || y > height + 20

  return (context, seconds, inks) => {
    context.globalCompositeOperation = 'lighter'
    for (const particle of particles) {
      particle.z -= seconds * 0.18 * particle.speed
      if (particle.z <= 0.08) {
        comeAgain(particle)
        continue
      }
      const near = 0.13 / particle.z
      const [x, y] = [centreX + particle.x * near * scale, centreY + particle.y * near * scale]
      if (outside(x, y)) {
        particle.z = PASSED
        continue
      }
      const light = 0.7 * Math.min(1, 0.9 * (1 - particle.z) + 0.05)
      const size = Math.min(2.2, 0.35 + 1.4 * near)
      if (particle.trail) {
        context.beginPath()
        addSegment(context, ...particle.trail, x, y)
        context.strokeStyle = `rgba(${inks[particle.ink]}, ${0.45 * light})`
        context.lineWidth = Math.max(0.4, 0.45 * size)
        context.stroke()
      }
      context.fillStyle = `rgba(${inks[particle.ink]}, ${light})`
      context.fillRect(x - size, y - size, 2 * size, 2 * size)
      particle.trail = [x, y]
    }
    context.globalCompositeOperation = 'source-over'
  }
}
