import type { SkyInks } from '@/look/backdrops/skyInks'
import { addSegment, fillDisc, type Pen } from '@/look/canvas/shapes'

const LIFETIME_S = 1.6

interface Comet {
  x: number
  y: number
  vx: number
  vy: number
  age: number
}

function newComet(width: number, height: number): Comet {
  const speed = 180 + 160 * Math.random()
  const fromLeft = Math.random() < 0.5
  return {
    x: fromLeft ? -40 : width + 40,
    y: Math.random() * 0.6 * height,
    vx: fromLeft ? speed : -speed,
    vy: speed * (0.25 + 0.25 * Math.random()),
    age: 0,
  }
}

/** Lets a comet cross the sky every few seconds. The answer draws what happens in the next moment. */
export function comets(): (
  context: Pen,
  size: { width: number; height: number },
  seconds: number,
  inks: SkyInks,
) => void {
  let comet: Comet | undefined
  let pause = 3 + 6 * Math.random()
  return (context, { width, height }, seconds, { highlight, tint }) => {
    pause -= seconds
    if (!comet && pause <= 0) {
      comet = newComet(width, height)
      pause = 6 + 10 * Math.random()
    }
    if (!comet) return
    comet.age += seconds
    comet.x += comet.vx * seconds
    comet.y += comet.vy * seconds
    const fade = 1 - comet.age / LIFETIME_S
    if (fade <= 0) {
      comet = undefined
      return
    }
    const { x, y } = comet
    const [endX, endY] = [x - 0.09 * comet.vx, y - 0.09 * comet.vy]
    const trail = context.createLinearGradient(x, y, endX, endY)
    trail.addColorStop(0, `rgba(${tint}, ${0.85 * fade})`)
    trail.addColorStop(1, `rgba(${tint}, 0)`)
    context.beginPath()
    addSegment(context, x, y, endX, endY)
    context.strokeStyle = trail
    context.lineWidth = 1.6
    context.lineCap = 'round'
    context.stroke()
    fillDisc(context, x, y, 1.5, `rgba(${highlight}, ${0.9 * fade})`)
  }
}
