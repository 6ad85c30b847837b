import { type Rgb, channels } from '@/core/theme/colour'
import type { DancePalette } from '@/dancer/figure/figureColors'
import type { Pen } from '@/look/canvas/shapes'

interface DancerParticle {
  x: number
  y: number
  r: number
  vx: number
  vy: number
  /** In steps of 16 ms. */
  life: number
  max: number
  hue: 0 | 1 | 2
  /** Where in its wobble it begins. */
  seed: number
  /** Before the figures instead of behind them. */
  front: boolean
}

const MOST = 32

/** The same sparkle every time. */
export function dancerRandom(seed = 7): () => number {
  let state = seed
  return () => (state = (state * 16807) % 2147483647) / 2147483647
}

/** Draws its random numbers in the order of the fields. */
export function spawnParticle(random: () => number, width: number, height: number, burst: boolean): DancerParticle {
  const colour = random()
  const spread = 2 * Math.min(0.42 * width, 0.75 * height) * (burst ? 0.6 : 1)
  return {
    hue: colour < 0.4 ? 0 : colour < 0.7 ? 1 : 2,
    x: 0.6 * width + (random() - 0.5) * spread,
    y: burst ? 0.95 * height : height * (0.7 + 0.35 * random()),
    r: height * (burst ? 0.1 : 0.12) + random() * 0.2 * height,
    vx: (random() - 0.5) * 0.35,
    vy: -(0.15 + random() * 0.4) * (burst ? 1.6 : 1),
    life: 0,
    max: 380 + random() * 560,
    seed: random() * 6.28,
    front: random() < 0.3,
  }
}

/** A glow that is drawn once for each colour. */
function makeGlow(colour: Rgb): OffscreenCanvas {
  const canvas = new OffscreenCanvas(64, 64)
  const pen = canvas.getContext('2d')
  if (!pen) return canvas
  const light = pen.createRadialGradient(32, 32, 0, 32, 32, 32)
  light.addColorStop(0, `rgba(${channels(colour)}, 1)`)
  light.addColorStop(0.55, `rgba(${channels(colour)}, 0.45)`)
  light.addColorStop(1, `rgba(${channels(colour)}, 0)`)
  pen.fillStyle = light
  pen.fillRect(0, 0, 64, 64)
  return canvas
}

export const makeGlows = ({ gold, goldLight, paper }: DancePalette): OffscreenCanvas[] =>
  [gold, goldLight, paper].map(makeGlow)

/** Soft lights that rise from the floor. */
export class Particles {
  readonly #random = dancerRandom()
  readonly #all: DancerParticle[] = []

  /** Once, as soon as there is room; as if they had risen for a while. */
  seed(width: number, height: number): void {
    if (this.#all.length > 0 || width < 50 || height < 50) return
    for (let k = 0; k < 24; k++)
      this.#all.push({ ...spawnParticle(this.#random, width, height, false), life: 80 + 18 * k })
  }

  burst(width: number, height: number): void {
    for (let k = 0; k < 2; k++) this.#all.push(spawnParticle(this.#random, width, height, true))
  }

  /** @param motion 0 to 1: how many there are */
  move(ms: number, width: number, height: number, motion: number): void {
    while (this.#all.length < Math.round(MOST * motion))
      this.#all.push(spawnParticle(this.#random, width, height, false))
    for (let k = this.#all.length - 1; k >= 0; k--) {
      const particle = this.#all[k]!
      particle.life += ms / 16
      particle.x += (particle.vx + 0.25 * Math.sin(0.012 * particle.life + particle.seed)) * ms * 0.06
      particle.y += particle.vy * ms * 0.06
      particle.r += 0.05 * ms * 0.06
      if (particle.life >= particle.max) this.#all.splice(k, 1)
    }
  }

  draw(pen: Pen, glows: readonly OffscreenCanvas[], front: boolean): void {
    pen.save()
    if (!front) pen.globalCompositeOperation = 'lighter'
    for (const { x, y, r, life, max, hue, front: isFront } of this.#all) {
      if (isFront !== front) continue
      const opacity = Math.sin(Math.min(1, life / max) * Math.PI) * (front ? 0.11 : hue === 2 ? 0.12 : 0.19)
      if (opacity <= 0.001) continue
      pen.globalAlpha = opacity
      pen.drawImage(glows[hue]!, x - r, y - r, 2 * r, 2 * r)
    }
    pen.restore()
  }
}
