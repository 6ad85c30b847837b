import type { CallScene } from '@/callui/stage/callScene'
import { fibonacciPoint, type ParticleBuffer, setParticle } from '@/look/canvas/particles'
import { hashRandom } from '@/look/canvas/random'

/** Where the two satellites stand, beside the middle. */
export const SATELLITE_OFFSET = 0.68
const TURN = 2 * Math.PI

export type SaturnRole = 'me' | 'peer' | 'link' | 'star'

/** What a particle is while both talk. */
export function saturnRole(i: number): SaturnRole {
  const draw = hashRandom(i, 9)
  return draw < 0.17 ? 'me' : draw < 0.34 ? 'peer' : draw < 0.72 ? 'link' : 'star'
}

/** Some come loose when a picture falls apart. */
export const isLoose = (i: number): boolean => hashRandom(i, 7) > 0.72

export const bridgeSag = (x: number): number => 0.16 * (1 - (x / SATELLITE_OFFSET) ** 2)

type Place = (i: number, n: number, random: (salt: number) => number) => [x: number, y: number, z: number]

const PLACES: Record<CallScene, Place> = {
  /** A rope between two balls. */
  tether(i, n, random) {
    const part = random(4)
    if (part < 0.2) {
      const [x, y, z] = fibonacciPoint(i, n)
      return [0.16 * x + (part < 0.1 ? -1.15 : 1.15), 0.16 * y, 0.16 * z]
    }
    const [along, angle, radius] = [random(1), TURN * random(2), 0.025 + 0.05 * random(3)]
    return [2.3 * (along - 0.5), radius * Math.cos(angle) - 0.16 * Math.sin(Math.PI * along), radius * Math.sin(angle)]
  },
  /** A spiral of six turns. */
  winding(i, n) {
    const along = i / n
    const angle = 6 * TURN * along
    const radius = 0.55 + 0.12 * Math.sin(angle / 2)
    return [radius * Math.cos(angle), 1.6 * (along - 0.5) + 0.05 * Math.cos(2 * angle), radius * Math.sin(angle)]
  },
  /** Two clouds, a bridge between them, and stars behind. */
  saturn(i, n, random) {
    const role = saturnRole(i)
    if (role === 'star') {
      const [x, y, z] = fibonacciPoint(i, n)
      return [1.35 * x, 0.75 * y, 0.5 * z - 0.6]
    }
    if (role === 'link') {
      const x = SATELLITE_OFFSET * (2 * random(6) - 1)
      return [x, 0.05 * (random(7) - 0.5) - bridgeSag(x), 0.08 * (random(8) - 0.5)]
    }
    const [angle, radius] = [TURN * random(3), 0.14 + 0.08 * random(4)]
    const centre = role === 'me' ? -SATELLITE_OFFSET : SATELLITE_OFFSET
    return [
      centre + radius * Math.cos(angle),
      0.45 * radius * Math.sin(angle) + 0.02 * (random(5) - 0.5),
      0.6 * radius * Math.sin(angle),
    ]
  },
  nebula(_i, _n, random) {
    const far = (salt: number) => Math.sqrt(-2 * Math.log(Math.max(1e-6, random(salt))))
    return [
      0.5 * far(1) * Math.cos(TURN * random(2)),
      0.28 * far(2) * Math.sin(TURN * random(3)),
      1.1 * (random(3) - 0.5),
    ]
  },
  ripple(_i, _n, random) {
    const [angle, radius] = [TURN * random(1), 1.2 * random(2) ** 0.6]
    return [radius * Math.cos(angle), 0.08 * Math.sin(7 * radius), radius * Math.sin(angle)]
  },
  /** A ball that loses its outer particles. */
  erosion(i, n, random) {
    const [x, y, z] = fibonacciPoint(i, n)
    const size = isLoose(i) ? 1.3 + 0.9 * random(2) : 0.62
    return [size * x, size * y, size * z]
  },
  dust(_i, _n, random) {
    const [angle, radius] = [TURN * random(2), 1.5 * random(1) ** 0.55]
    return [radius * Math.cos(angle), 0.7 * (random(3) - 0.5), radius * Math.sin(angle)]
  },
}

/** Where the particles of a scene belong. */
export function placeParticles(scene: CallScene, targets: ParticleBuffer): void {
  const n = targets.length / 3
  for (let i = 0; i < n; i++) setParticle(targets, i, ...PLACES[scene](i, n, (salt) => hashRandom(i, salt)))
}
