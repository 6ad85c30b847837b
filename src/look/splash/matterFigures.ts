import { hashRandom } from '@/look/canvas/random'

/** Where one particle of a figure lies: x to the right, y up, z away from the viewer. */
export type Point = [x: number, y: number, z: number]

const TURN = 2 * Math.PI

/** Point k of m on a sphere of radius 1, along a spiral from the top. */
function spiralPoint(k: number, m: number): Point {
  const y = 1 - (2 * (k + 0.5)) / m
  const r = Math.sqrt(Math.max(0, 1 - y * y))
  const angle = TURN * 0.618 * (k + 1)
  return [r * Math.cos(angle), y, r * Math.sin(angle)]
}

interface Satellite {
  /** How far the shell of dots around it reaches, 0 to 1. */
  shell: number
  scale: number
  lift: number
}

function satellitePart(i: number, count: number, salt: number, shell: number): Point {
  const h = (k: number) => hashRandom(salt, k)
  const [body, panels, ring] = [Math.floor(0.28 * count), Math.floor(0.22 * count), Math.floor(0.14 * count)]
  if (i < body) {
    if (i % 3 === 0) return [(h(1) - 0.5) * 0.22, (h(2) - 0.5) * 0.16, (h(3) - 0.5) * 0.1]
    if (i % 3 === 1) return [(h(1) - 0.5) * 0.16, (h(2) - 0.5) * 0.22, (h(3) - 0.5) * 0.08]
    return [(h(4) - 0.5) * 0.08, 0.12 + 0.08 * h(1), (h(2) - 0.5) * 0.08]
  }
  if (i < body + panels) return [(i % 2 ? 1 : -1) * (0.2 + 0.38 * h(1)), (h(2) - 0.5) * 0.08, 0]
  if (i < body + panels + ring) {
    const [angle, radius] = [TURN * h(1), 0.04 + 0.1 * h(2)]
    return [radius * Math.cos(angle), 0.22 + 0.35 * radius * Math.sin(angle), 0.06]
  }
  const inner = body + panels + ring
  const [x, y, z] = spiralPoint(i - inner, Math.max(1, count - inner))
  const radius = 0.18 + 0.62 * shell
  return [radius * x, radius * y, radius * z]
}

/** Particle i of a satellite with `count` of them; `salt` sets it apart in the whole picture. */
export function satellitePoint(i: number, count: number, salt: number, { shell, scale, lift }: Satellite): Point {
  const [x, y, z] = satellitePart(i, count, salt, shell)
  return [x * scale, y * scale + lift, z * scale]
}

const CONTINENTS = [
  { latitude: 0.35, longitude: 0.4 },
  { latitude: -0.25, longitude: 2.1 },
  { latitude: 0.05, longitude: 4.2 },
].map(({ latitude, longitude }): Point => [
  Math.cos(latitude) * Math.cos(longitude),
  Math.sin(latitude),
  Math.cos(latitude) * Math.sin(longitude),
])

/** Particle k of a globe on which every third one gathers to a continent. */
export function globePoint(k: number, count: number, radius: number, lift: number): Point {
  let [x, y, z] = spiralPoint(k, count)
  if (k % 3 === 0) {
    const [cx, cy, cz] = CONTINENTS[Math.floor((k % 9) / 3)]!
    ;[x, y, z] = [0.35 * x + 0.65 * cx, 0.35 * y + 0.65 * cy, 0.35 * z + 0.65 * cz]
    const length = Math.hypot(x, y, z) || 1
    ;[x, y, z] = [x / length, y / length, z / length]
  }
  return [x * radius, y * radius + lift, z * radius]
}

const FINGERTIPS = [
  [0.12, 0.28],
  [0.045, 0.02],
  [0.12, -0.16],
  [0.2, -0.3],
  [0.32, 0.2],
] as const
const HAND_SCALE = 1.35

/** Particle i of a hand that reaches for the middle, from the left (-1) or the right (1). */
export function handPoint(i: number, count: number, salt: number, side: -1 | 1): Point {
  const h = (k: number) => hashRandom(salt, k)
  const [palmX, palmY] = [0.62 * side, 0.05 * side]
  const palm = Math.floor(0.34 * count)
  if (i < palm) {
    const [angle, radius] = [TURN * h(1), 0.18 * Math.sqrt(h(2))]
    const [x, y] = [palmX + radius * Math.cos(angle), palmY + 0.65 * radius * Math.sin(angle)]
    return [x * HAND_SCALE, y * HAND_SCALE, 0.05 * (h(3) - 0.5)]
  }
  const length = Math.max(1, Math.floor((count - palm) / 5))
  const finger = Math.min(4, Math.floor((i - palm) / length))
  const start = palm + finger * length
  const along = (i - start) / Math.max(1, (finger === 4 ? count : start + length) - start)
  const [tipX, tipY] = [FINGERTIPS[finger]![0] * side, FINGERTIPS[finger]![1]]
  const shift = 0.028 * (h(4) - 0.5)
  const [x, y] = [palmX + (tipX - palmX) * along + shift, palmY + (tipY - palmY) * along + shift]
  return [x * HAND_SCALE, y * HAND_SCALE, 0]
}
