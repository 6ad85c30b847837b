import { fillDisc, type Pen } from '@/look/canvas/shapes'

interface Star {
  x: number
  y: number
  radius: number
  /** 0 far away, 1 near: near ones are brighter and faster. */
  depth: number
  twinkle: number
  phase: number
}

interface StarField {
  width: number
  height: number
  stars: Star[]
}

/** Stars all over a sky of this size; a phone gets fewer. */
export function scatterStars(sky: { width: number; height: number; density: number; mobile: boolean }): StarField {
  const { width, height, density, mobile } = sky
  const [most, area] = mobile ? [80, 16000] : [200, 8000]
  const count = Math.round(Math.min(most, (width * height) / area) * density)
  const star = (): Star => {
    const depth = Math.random()
    return {
      x: Math.random() * width,
      y: Math.random() * height,
      radius: 0.4 + 1.1 * depth,
      depth,
      twinkle: 0.3 + 1.6 * Math.random(),
      phase: 2 * Math.PI * Math.random(),
    }
  }
  return { width, height, stars: Array.from({ length: count }, star) }
}

function drift(star: Star, seconds: number, { width, height }: StarField): void {
  star.y += seconds * (14 + 55 * star.depth)
  star.x += seconds * (star.depth - 0.45) * 8
  if (star.y > height + 2) {
    star.y = -2
    star.x = Math.random() * width
  }
  if (star.x > width + 2) star.x = -2
  else if (star.x < -2) star.x = width + 2
}

/** Draws the sky `seconds` later. At 0 nothing moved, and the stars don't twinkle. */
export function drawStarField(context: Pen, field: StarField, seconds: number, colour: string): void {
  const now = performance.now() / 1000
  const ink = `rgb(${colour})`
  for (const star of field.stars) {
    if (seconds > 0) drift(star, seconds, field)
    const light = seconds > 0 ? 0.45 + 0.55 * Math.abs(Math.sin(now * star.twinkle + star.phase)) : 0.7
    context.globalAlpha = (0.18 + 0.5 * star.depth) * light // cheaper than a colour of its own for each
    fillDisc(context, star.x, star.y, star.radius, ink)
  }
  context.globalAlpha = 1
}
