import { fibonacciPoint, type ParticleBuffer, setParticle } from '@/look/canvas/particles'
import { hashRandom } from '@/look/canvas/random'
import { globePoint, handPoint, type Point, satellitePoint } from '@/look/splash/matterFigures'

const { PI, abs, ceil, cos, floor, log, max, round, sin, sqrt } = Math
const TURN = 2 * PI

/** Particle i of n. `h` gives it the same random numbers each time, `t` is its share of the way from 0 to 1. */
interface Particle {
  i: number
  n: number
  t: number
  h: (salt: number) => number
}

const grown = ([x, y, z]: Point, by: number): Point => [x * by, y * by, z * by]
const onSphere = ({ i, n }: Particle) => fibonacciPoint(i, n)

function saturnRing({ h }: Particle): Point {
  const [angle, radius, thickness] = [TURN * h(3), 0.9 + 0.62 * h(4), (h(5) - 0.5) * 0.05]
  const across = radius * sin(angle)
  return [radius * cos(angle), thickness * cos(0.62) - 0.28 * across * sin(0.62), across]
}

function chipPart({ i, n, h }: Particle): Point {
  const [outline, pins] = [floor(0.46 * n), floor(0.28 * n)]
  /** The same on each of the four sides. */
  const onSide = (along: number, out: number): Point =>
    [
      [along, out, 0],
      [along, -out, 0],
      [-out, along, 0],
      [out, along, 0],
    ][i % 4] as Point
  if (i < outline) return onSide(-0.42 + 0.84 * h(1), 0.42)
  if (i < outline + pins) return onSide(-0.36 + 0.1 * (i % 8), 0.42 + 0.12 * h(1))
  const [column, row] = [i % 7, floor(i / 7) % 5]
  return [-0.27 + 0.09 * column + 0.02 * (h(5) - 0.5), 0.18 - 0.09 * row + 0.02 * (h(6) - 0.5), 0.02]
}

/** The figures in the order in which they follow each other. */
const SHAPES = {
  sphere: (p) => grown(onSphere(p), 0.92 + 0.04 * p.h(1)),

  saturn: (p) => (p.h(1) < 0.46 ? grown(onSphere(p), 0.58 + 0.05 * p.h(2)) : saturnRing(p)),

  helix({ i, t, h }) {
    const [angle, y] = [2.4 * TURN * t, 2.15 * (t - 0.5)]
    const rung = 2 * h(3) - 1
    if (h(2) < 0.16) return [0.7 * rung * cos(angle), y, 0.7 * rung * sin(angle)]
    const strand = angle + PI * (i % 2)
    return [0.7 * cos(strand), y, 0.7 * sin(strand)]
  },

  galaxy({ i, n, h }) {
    const along = (i % ceil(n / 2)) / (n / 2)
    const angle = 3.1 * TURN * along + PI * (i % 2)
    const radius = 0.08 + 1.45 * along
    const spread = (h(1) - 0.5) * 0.1 * (0.3 + radius)
    return [
      radius * cos(angle) + spread * cos(angle + 1.2),
      (h(2) - 0.5) * 0.08 * (1.2 - along),
      radius * sin(angle) + spread * sin(angle + 1.2),
    ]
  },

  torus({ h }) {
    const [around, across] = [TURN * h(1), TURN * h(2)]
    const radius = 0.78 + 0.28 * cos(across)
    return [radius * cos(around), 0.28 * sin(across), radius * sin(around)]
  },

  disk({ h }) {
    const [radius, angle] = [0.22 + 1.25 * h(1) ** 0.55, TURN * h(2)]
    return [radius * cos(angle), (h(3) - 0.5) * (0.02 + 0.03 * radius), 0.42 * radius * sin(angle)]
  },

  rosette({ h }) {
    const angle = TURN * h(1)
    const radius = 0.18 + 1.05 * abs(cos(6 * angle))
    return [radius * cos(angle), (h(2) - 0.5) * 0.1, 0.72 * radius * sin(angle)]
  },

  ripple({ h }) {
    const [angle, radius] = [TURN * h(1), 1.45 * h(2) ** 0.6]
    return [radius * cos(angle), 0.1 * sin(8 * radius), 0.55 * radius * sin(angle)]
  },

  nebula({ h }) {
    const far = (share: number) => sqrt(-2 * log(max(0.000001, share)))
    return [0.9 * far(h(1)) * cos(TURN * h(2)), 0.48 * far(h(2)) * sin(TURN * h(3)), 1.3 * (h(3) - 0.5)]
  },

  voxel(p) {
    const [x, y, z] = grown(onSphere(p), 0.95)
    const reach = abs(x) + abs(y) + abs(z) || 1
    const onGrid = (value: number) => 0.12 * round(value / reach / 0.12)
    return [onGrid(x), onGrid(y), onGrid(z)]
  },

  winding({ t }) {
    const angle = 7 * TURN * t
    const radius = 0.42 + 0.16 * sin(0.45 * angle)
    return [radius * cos(angle), 2.05 * (t - 0.5), radius * sin(angle)]
  },

  orbits(p) {
    if (p.h(1) < 0.28) return grown(onSphere(p), 0.32)
    const ring = p.i % 5
    const [angle, radius] = [TURN * p.h(2), 0.55 + 0.18 * ring]
    return [radius * cos(angle), 0.35 * radius * sin(angle) * sin(0.25 + 0.18 * ring), 0.72 * radius * sin(angle)]
  },

  lissajous({ t, h }) {
    const [angle, shift] = [2 * TURN * t, (h(1) - 0.5) * 0.08]
    return [1.05 * sin(3 * angle) + shift, 0.78 * sin(2 * angle + 0.6), 0.42 * sin(5 * angle) + shift]
  },

  mobius({ t, h }) {
    const [angle, across] = [TURN * t, (h(1) - 0.5) * 0.42]
    const radius = 0.72 * (1 + across * cos(angle / 2))
    return [radius * cos(angle), 1.4 * across * sin(angle / 2), radius * sin(angle)]
  },

  tether({ h }) {
    const [along, angle] = [h(1), TURN * h(2)]
    const radius = 0.06 + 0.1 * along
    return [radius * cos(angle) + 0.9 * sin(TURN * along), 1.85 * (h(3) - 0.5), radius * sin(angle)]
  },

  cross({ h }) {
    const [along, thick, deep] = [2.05 * (h(2) - 0.5), 0.16 * (h(3) - 0.5), 0.16 * (h(4) - 0.5)]
    return h(1) < 0.5 ? [along, thick, deep] : [thick, along, deep]
  },

  terrain({ i, n }) {
    const [u, v] = [(i % 70) / 69 - 0.5, floor(i / 70) / max(1, n / 70) - 0.5]
    return [2.6 * u, 0.16 * sin(9 * u + 4 * v) + 0.06 * sin(17 * u - 10 * v) - 0.05, 1.7 * v]
  },

  flame(p) {
    const [x, y, z] = onSphere(p)
    const width = (0.42 + 0.18 * p.h(1)) * (1.2 - 0.75 * (0.5 + 0.5 * y))
    return [width * x, 1.1 * (y + 0.25), width * z]
  },

  tremzor: ({ i, n }) => satellitePoint(i, n, i, { shell: 0.6, scale: 1.55, lift: 0 }),

  earth: ({ i, n }) => globePoint(i, n, 1, 0),

  beam({ i, n, h }) {
    const [satellite, ray] = [floor(0.16 * n), floor(0.14 * n)]
    if (i < satellite) return satellitePoint(i, satellite, i, { shell: 0.2, scale: 0.62, lift: 0.78 })
    if (i >= satellite + ray) return globePoint(i - satellite - ray, n - satellite - ray, 0.82, -0.36)
    const along = (i - satellite) / ray
    return [0.03 * (h(1) - 0.5) * (1 + 3 * along), 0.64 - 0.62 * along, 0]
  },

  tornado({ t, h }) {
    const waist = 0.16 + 0.05 * h(1)
    const radius =
      t < 0.42 ? 1.3 + (waist - 1.3) * (t / 0.42) ** 2 : waist + (0.42 - waist) * ((t - 0.42) / 0.58) ** 0.85
    const [wide, angle] = [radius * (0.72 + 0.5 * h(2)), 3.2 * TURN * t + 0.4 * h(3)]
    return [wide * cos(angle), 2.1 * (t - 0.42), wide * sin(angle)]
  },

  erosion: (p) => grown(onSphere(p), p.h(1) > 0.72 ? 1.5 + p.h(2) : 0.86),

  hands({ i, n }) {
    const half = floor(n / 2)
    return i < half ? handPoint(i, half, i, -1) : handPoint(i - half, n - half, i, 1)
  },

  chip(p) {
    const [x, y, z] = chipPart(p)
    return [1.6 * x, 1.6 * y, z]
  },
} satisfies Record<string, (particle: Particle) => Point>

type MatterShape = keyof typeof SHAPES
export const MATTER_SHAPES = Object.keys(SHAPES) as MatterShape[]

export const randomMatterShape = (): number => floor(Math.random() * MATTER_SHAPES.length)
export const nextMatterShape = (index: number): number => (index + 1) % MATTER_SHAPES.length

/** Writes a figure of n particles, the same one each time. */
export function buildMatterShape(buffer: ParticleBuffer, n: number, name: MatterShape): void {
  const shape: (particle: Particle) => Point = SHAPES[name]
  for (let i = 0; i < n; i++) setParticle(buffer, i, ...shape({ i, n, t: i / n, h: (salt) => hashRandom(i, salt) }))
}
