import { renderServicePoints, type ServiceSceneKind } from '@/look/scenes/renderPoints'
import {
  clamp01,
  cosineEase,
  cubicInOut,
  fract,
  GOLDEN_ANGLE,
  goldenSpherePoints,
  type Point,
  rotatePoint,
  type SceneFrame,
  type ScenePoint,
  scenePoint,
  TAU,
} from '@/look/scenes/scenePoints'

const MOST_POINTS = 700

const at = (x: number, y: number, z: number): Point => ({ x, y, z })
const plus = (a: Point, b: Point, factor = 1): Point => at(a.x + b.x * factor, a.y + b.y * factor, a.z + b.z * factor)
const ORIGIN = at(0, 0, 0)

const SERVICE_SPHERE_420 = goldenSpherePoints(420)
const SPHERE_POINTS_120 = goldenSpherePoints(120)
const SPHERE_POINTS_28 = goldenSpherePoints(28)
const SPHERE_POINTS_176 = goldenSpherePoints(176).map(({ x, y, z }) => ({
  polar: Math.acos(y),
  azimuth: Math.atan2(z, x),
}))
const HALO_POINTS_24 = goldenSpherePoints(24)
const RING_TABLE_128 = Array.from({ length: 128 }, (_, index) => ({
  angle: (index / 128) * TAU,
  grain: fract(index * 0.754877666),
  lift: fract(index * 0.56984) - 0.5,
}))

const ZOZAZUD_NODES = [
  at(0, 0, 0.15),
  at(-1.12, -0.45, 0.12),
  at(-1.2, 0.38, -0.22),
  at(-0.44, 0.77, 0.3),
  at(0.64, 0.65, 0.15),
  at(1.18, -0.05, -0.2),
  at(0.51, -0.65, 0.35),
  at(-0.3, -0.73, -0.4),
  at(0.05, 0.21, -0.82),
]
const ZOZAZUD_EDGES = '01 02 03 04 05 06 07 08 12 23 45 56 67 78'.split(' ')

const BOX_CORNERS = Array.from({ length: 8 }, (_, index) =>
  at(index & 1 ? 0.73 : -0.73, index & 2 ? 0.14 : -0.14, index & 4 ? 0.48 : -0.48),
)
const BOX_EDGES = '01 02 04 13 15 23 26 37 45 46 57 67'.split(' ')

/** Collects the points of an emblem at one moment. */
function composition({ time: t, accent, paper, silver }: SceneFrame) {
  const points: ScenePoint[] = []
  const add = (point: Point, color = accent, alpha = 0.85, size = 1): void => {
    if (points.length < MOST_POINTS) points.push(scenePoint(point, color, alpha, size))
  }
  return {
    t,
    accent,
    paper,
    silver,
    points,
    add,
    addSphere: (center: Point, radius: number, sphere = SPHERE_POINTS_28, color = paper) => {
      for (const [k, point] of sphere.entries()) {
        const alpha = 0.72 + fract(k * 0.618) * 0.2
        add(plus(center, rotatePoint(point, t * 0.09, 0.22), radius), k % 4 === 0 ? accent : color, alpha, 0.84)
      }
    },
    /** A bright pulse runs along it every nine seconds. */
    addArc: (a: Point, b: Point, count: number, phase = 0, lift = 0.08, color = accent) => {
      for (let k = 0; k < count; k++) {
        const share = k / (count - 1)
        const bend = Math.sin(Math.PI * share) * lift
        const pulse = (0.5 + 0.5 * Math.cos(TAU * (share - t / 9 + phase))) ** 5
        const point = at(a.x + (b.x - a.x) * share, a.y + (b.y - a.y) * share - bend, a.z + (b.z - a.z) * share + bend)
        add(point, color, 0.34 + 0.5 * pulse, 0.85)
      }
    },
    addRing: (
      radius: number,
      tilt: number,
      turn: number,
      { count = 128, color = accent, center = ORIGIN, speed = 0.08 } = {},
    ) => {
      for (let k = 0; k < count; k++) {
        const { angle, grain, lift } = RING_TABLE_128[Math.floor((k * 128) / count)]!
        const a = angle + (t * speed) / radius ** 1.5
        const point = at(Math.cos(a) * radius, lift * 0.045, Math.sin(a) * radius)
        add(plus(center, rotatePoint(point, turn, tilt)), color, 0.45 + grain * 0.4, 0.82)
      }
    },
  }
}
type Composition = ReturnType<typeof composition>

/** How the whole emblem is turned. */
interface View {
  turn?: number
  tilt?: number
}

const SCENES: Record<ServiceSceneKind, (scene: Composition) => View | void> = {
  /** A globe that swells everywhere but near a point which circles it, and a band across it. */
  vpn({ t, add, addSphere, accent, paper, silver }) {
    for (const [k, point] of SERVICE_SPHERE_420.entries()) {
      const g = rotatePoint(point, t * 0.1, 0.1)
      const [dx, dz] = [g.x - Math.cos(t * 0.12) * 0.85, g.z - Math.sin(t * 0.12) * 0.85]
      const near = clamp01(0.045 / (dx * dx + g.y * g.y + dz * dz + 0.025))
      const swell = 1 + 0.11 * (1 - near) ** 0.7
      add(at(g.x * swell, g.y * swell * 1.07, g.z * swell), k % 6 === 0 ? accent : silver, 0.64, 0.88)
    }
    for (let k = 0; k < 96; k++) {
      const [share, a] = [k / 95, (k / 95) * TAU]
      const point = at((share - 0.5) * 1.7, Math.sin(a) * 0.27, Math.cos(a) * 0.33)
      add(point, k % 8 < 3 ? paper : accent, 0.65 + 0.25 * Math.sin(a - t * 0.55) ** 2, 1.12)
    }
    addSphere(at(-0.85, 0, 0.33), 0.1)
    addSphere(at(0.85, 0, 0.33), 0.1)
  },

  /** Two spheres, joined by a twisted strand. */
  link({ t, add, addRing, accent, paper }) {
    for (const side of [-1, 1]) {
      const center = at(side * 1.02, Math.sin(t * 0.16 + side) * 0.07, side * 0.1)
      const flat = 0.3 + 0.48 * cosineEase(t / 17 + side * 0.08)
      for (const [k, { polar, azimuth }] of SPHERE_POINTS_176.entries()) {
        const down = polar + (Math.PI / 2 - polar) * flat
        const around = azimuth + t * 0.12 * side
        const ring = Math.sin(down)
        const point = at(Math.cos(around) * ring, Math.cos(down), Math.sin(around) * ring)
        add(plus(center, rotatePoint(point, side * 0.4, 0.42), 0.58), k % 5 === 0 ? accent : paper, 0.8, 0.86)
      }
      addRing(0.71, 0.75, side * 0.2, { count: 64, center })
    }
    for (let k = 0; k < 96; k++) {
      const share = k / 95
      const [a, wide] = [share * TAU * 2 + t * 0.3, Math.sin(Math.PI * share)]
      const point = at((share - 0.5) * 1.95, Math.cos(a) * wide * 0.11, Math.sin(a) * wide * 0.16)
      add(point, k % 6 === 0 ? paper : accent, 0.75, 0.9)
    }
    return { turn: Math.sin(t / 15) * 0.12 }
  },

  /** Thoughts, and what joins them. */
  zozazud({ t, addArc, addSphere, addRing, accent, paper, silver }) {
    const nodes = ZOZAZUD_NODES.map((node, j) =>
      plus(node, at(Math.sin(t * 0.15 + j) * 0.025, Math.cos(t * 0.13 + j) * 0.025, 0)),
    )
    for (const [a, b] of ZOZAZUD_EDGES) addArc(nodes[Number(a)]!, nodes[Number(b)]!, 16, Number(a) / 9)
    for (const [j, node] of nodes.entries())
      addSphere(node, j === 0 ? 0.2 : 0.12, SPHERE_POINTS_28, j % 3 === 0 ? accent : paper)
    addRing(1.32, 0.55, 0.3, { color: silver, speed: 0.035 })
  },

  /** One root, three branches and six leaves. */
  partner({ t, addArc, addSphere, addRing, accent, silver }) {
    const root = at(-1.2, 0, 0.1)
    addSphere(root, 0.18)
    const reach = 0.035 * cubicInOut(cosineEase(t / 18))
    for (const row of [-1, 0, 1]) {
      const branch = at(-0.22, row * 0.6, row * 0.24)
      addSphere(branch, 0.14, SPHERE_POINTS_28, accent)
      addArc(root, branch, 24, row / 3)
      for (const side of [-1, 1]) {
        const leaf = at(1.04 + reach, row * 0.6 + side * 0.18, side * 0.38)
        addSphere(leaf, 0.095)
        addArc(branch, leaf, 24, side / 5 + row / 3, 0.12, silver)
      }
    }
    addRing(1.3, 0.8, -0.2, { count: 96, speed: 0.025 })
    return { turn: -0.12 + Math.sin(t / 17) * 0.14 }
  },

  /** Three flat boxes in a pile. */
  shop({ t, add, addArc, addRing, accent, paper, silver }) {
    for (const layer of [0, 1, 2]) {
      const offset = at((layer - 1) * 0.08, (layer - 1) * 0.42, 0)
      const corners = BOX_CORNERS.map((corner) => plus(corner, offset))
      const color = layer === 1 ? accent : paper
      for (const [a, b] of BOX_EDGES) addArc(corners[Number(a)]!, corners[Number(b)]!, 10, layer / 3, 0, color)
      for (let dot = 0; dot < 36; dot++) {
        const [row, column] = [Math.floor(dot / 6), dot % 6]
        add(plus(offset, at(-0.64 + column * 0.256, -0.14, -0.4 + row * 0.16)), silver, 0.4, 0.76)
      }
      addArc(plus(offset, at(0, -0.14, -0.48)), plus(offset, at(0, -0.14, 0.48)), 20, 0, 0, accent)
    }
    addRing(1.2, 0.04, 0, { count: 96, color: silver, center: at(0, 0.75, 0), speed: 0.025 })
    return { turn: -0.55 + Math.sin(t / 20) * 0.08, tilt: 0.36 }
  },

  /** A core in three rings. */
  sos({ t, addSphere, addRing, accent, silver }) {
    addSphere(ORIGIN, 0.48, SPHERE_POINTS_120)
    for (const ring of [0, 1, 2])
      addRing(0.86 + ring * 0.2, 0.46 + ring * 0.53, ring * 0.7, {
        color: ring === 1 ? silver : accent,
        speed: 0.045 + ring * 0.012,
      })
    return { turn: Math.sin(t / 19) * 0.12 }
  },

  /** A core with four satellites. */
  shuttle({ t, addArc, addSphere, addRing, silver }) {
    addSphere(ORIGIN, 0.42, SPHERE_POINTS_120)
    addRing(0.64, 0.72, 0.2)
    for (const place of [0, 1, 2, 3]) {
      const a = (place / 4) * TAU + t * 0.025
      const satellite = rotatePoint(at(Math.cos(a) * 1.24, 0, Math.sin(a) * 1.24), 0, 0.72)
      addSphere(satellite, 0.17)
      addArc(ORIGIN, satellite, 24, place / 4, 0.08, silver)
    }
    addRing(1.24, 0.72, 0, { count: 96, speed: 0.025 })
  },

  /** A spiral wound about a ball. */
  cabin({ t, add, addRing, accent, paper, silver }) {
    const phase = t / 22
    const windings = 2.8 + 1.5 * cosineEase(phase)
    for (let k = 0; k < 480; k++) {
      const share = fract(k / 480 + phase * 0.15)
      const [down, around] = [Math.PI * share, share * TAU * windings + t * 0.17]
      const [ring, light] = [Math.sin(down), Math.sin(Math.PI * share) ** 0.45]
      const point = at(Math.cos(around) * ring, Math.cos(down) * 0.78, Math.sin(around) * ring)
      add(rotatePoint(point, 0.3, 0.36), k % 15 < 5 ? paper : accent, light * 0.94, 0.7 + light * 0.5)
    }
    addRing(1.18, 0.8, 0.1, { color: silver, speed: 0.04 })
  },
}

export const isServiceScene = (kind: string): kind is ServiceSceneKind => Object.hasOwn(SCENES, kind)

/** The emblem's points at the frame's moment, and how they are turned. */
export function serviceScenePoints(frame: SceneFrame, kind: ServiceSceneKind) {
  const scene = composition(frame)
  const { turn = 0.18 + Math.sin(frame.time / 15) * 0.18, tilt = 0.13 } = SCENES[kind](scene) ?? {}
  for (const [k, { x, y, z }] of HALO_POINTS_24.entries()) {
    const reach = 1.35 + Math.sin(frame.time * 0.06 + k * GOLDEN_ANGLE) * 0.04
    scene.add(at(x * reach, y * reach * 0.7, z * reach), frame.silver, 0.22, 0.7)
  }
  return { points: scene.points, turn, tilt }
}

export function drawServiceParticles(frame: SceneFrame, kind: ServiceSceneKind): void {
  const { points, turn, tilt } = serviceScenePoints(frame, kind)
  renderServicePoints(frame, points, turn, tilt, kind)
}
