import { drawProjectedPoints } from '@/look/scenes/renderPoints'
import {
  clamp01,
  cosineEase,
  cubicInOut,
  drawSceneDot,
  drawSceneGlow,
  fract,
  GOLDEN_ANGLE,
  goldenSpherePoints,
  rotatePoint,
  type SceneFrame,
  type ScenePoint,
  scenePoint,
  TAU,
} from '@/look/scenes/scenePoints'
import { valueNoise2d } from '@/look/scenes/valueNoise'

const SPHERE_POINTS_420 = goldenSpherePoints(420)
const SPHERE_POINTS_260 = goldenSpherePoints(260)
/** A flat ring with a gap in it. */
const RING_PARTICLES = Array.from({ length: 950 }, (_, index) => {
  const radius = 1.24 + Math.sqrt(fract(index * 0.754877666)) * 1.2
  return {
    radius: radius > 1.76 && radius < 1.87 ? radius + 0.12 : radius,
    angle: index * GOLDEN_ANGLE,
    lift: (fract(index * 0.56984) - 0.5) * 0.024,
  }
})

/** Rises slowly behind every abstract scene. */
export function drawDust(frame: SceneFrame): void {
  const { width, height, time, silver } = frame
  for (let k = 0; k < 22; k++) {
    const risen = fract(k * 0.618033 + time * (0.004 + (k % 3) * 0.002))
    const radius = 0.6 + (k % 3) * 0.2
    const alpha = Math.sin(risen * Math.PI) * 0.22
    drawSceneDot(frame, width * fract(k * 0.754877), height * (1 - risen), radius, silver, alpha)
  }
}

/** A ball that flattens toward its equator and back. */
function twinSpherePoints(time: number, color: string): ScenePoint[] {
  const phase = time / 7.5
  const pull = cosineEase(phase) * 0.88
  return SPHERE_POINTS_260.map(({ x, y, z }) => {
    const polar = Math.acos(Math.max(-1, Math.min(1, y)))
    const around = Math.atan2(z, x)
    const down = polar + (Math.PI / 2 - polar) * pull
    const ring = Math.sin(down)
    const point = { x: Math.cos(around) * ring, y: Math.cos(down), z: Math.sin(around) * ring }
    return scenePoint(rotatePoint(point, phase * TAU * 0.42, 0.45), color, 0.95, 0.85 + pull * 0.3)
  })
}

/** Two breathing balls, joined by a dotted arc. */
function drawTwinSpheresScene(frame: SceneFrame): void {
  const { width, height, time, paper, accent } = frame
  const size = Math.min(height * 0.155, width * 0.115)
  const [left, right, y] = [width * 0.56, width * 0.85, height * 0.53]
  drawProjectedPoints(frame, twinSpherePoints(time, paper), size, { x: left, y })
  drawProjectedPoints(frame, twinSpherePoints(time + 0.6, accent), size * 0.85, { x: right, y })
  for (let k = 0; k < 40; k++) {
    const share = k / 39
    const pulse = (1 + Math.cos(share * TAU - 2 * time)) / 2
    const [x, up] = [left + (right - left) * share, Math.sin(share * Math.PI) * size * 0.65]
    drawSceneDot(frame, x, y - up, 0.65 + pulse * 0.5, accent, 0.13 + pulse * 0.4)
  }
}

/** A ball inside a ring of particles; the inner ones are faster. */
function drawOrbitsScene(frame: SceneFrame): void {
  const { width, height, time, paper, accent } = frame
  const [slantCos, slantSin] = [Math.cos(-0.24), Math.sin(-0.24)]
  const points = SPHERE_POINTS_420.map((point) => scenePoint(rotatePoint(point, time * 0.22, 0.55), paper, 0.85, 0.9))
  for (const { radius, angle, lift } of RING_PARTICLES) {
    const a = angle + (time * 1.5) / radius ** 1.5
    const flat = rotatePoint({ x: Math.cos(a) * radius, y: lift, z: Math.sin(a) * radius }, 0, 0.52)
    const point = {
      x: flat.x * slantCos - flat.y * slantSin,
      y: flat.x * slantSin + flat.y * slantCos,
      z: flat.z,
    }
    const nearness = 8 / (8 - point.z)
    const behind = point.z < 0 && Math.hypot(point.x * nearness, point.y * nearness) < 1
    if (!behind) points.push(scenePoint(point, accent, 0.65 + fract(angle * 0.27) * 0.3, 0.64))
  }
  const scale = Math.min(height * 0.15, width * 0.115)
  drawProjectedPoints(frame, points, scale, { x: width * 0.68, y: height * 0.52, camera: 8 })
}

/** Rings of light that spread over a cross of dots. */
function drawPulseScene(frame: SceneFrame): void {
  const { width, height, time, paper, accent } = frame
  const size = Math.min(height * 0.19, width * 0.18)
  const [cx, cy] = [width * 0.72, height * 0.56]
  const wave = (away: number, half: number) => {
    const front = fract(time / 4.8 + half * 0.5 + 0.15) * 1.25
    return Math.sqrt(Math.max(0, 1 - front / 1.25)) * Math.exp(-((away - front) ** 2) / 0.024)
  }
  for (let row = -10; row <= 10; row++)
    for (let column = -10; column <= 10; column++) {
      const [far, side] = [Math.abs(row), Math.abs(column)]
      if (far > 2 && side > 2) continue
      const away = Math.hypot(column / 10, row / 10)
      const light = wave(away, 0) + wave(away, 1)
      const isEdge = [far, side].some((cells) => cells === 2 || cells === 10)
      const alpha = (isEdge ? 0.4 : 0.18) + light * 0.6
      const [x, y] = [cx + (column / 10) * size, cy + (row / 10) * size]
      drawSceneDot(frame, x, y, 0.8 + light * 1.05, light > 0.45 ? paper : accent, alpha)
    }
  drawSceneGlow(frame, cx, cy, Math.min(12, size * 0.2), 0.4 + cosineEase(time / 4.8) * 0.15)
}

function drawSpiralSphereScene(frame: SceneFrame): void {
  const { width, height, time, paper, accent } = frame
  const phase = time / 10
  const windings = 2 + 6 * cosineEase(phase)
  const points = Array.from({ length: 580 }, (_, index) => {
    const share = fract(index / 580 + phase)
    const [down, around] = [Math.PI * share, share * TAU * windings + TAU * phase]
    const [ring, light] = [Math.sin(down), Math.sin(Math.PI * share) ** 0.45]
    const point = { x: Math.cos(around) * ring, y: Math.cos(down), z: Math.sin(around) * ring }
    return scenePoint(rotatePoint(point, 0.3, 0.36), index % 15 < 5 ? paper : accent, light, 0.6 + 0.55 * light)
  })
  drawProjectedPoints(frame, points, Math.min(width, height) * 0.3)
}

function drawWaveLinesScene(frame: SceneFrame): void {
  const { width, height, time, paper, accent } = frame
  const size = Math.min(height * 0.3, width * 0.25)
  for (let line = 0; line < 7; line++)
    for (let dot = 0; dot < 55; dot++) {
      const share = dot / 54
      const x = width * 0.68 + (share - 0.5) * size * 2
      const y = height * 0.52 + (line - 3) * 8 + Math.sin(share * TAU + time * 0.8 + line * 0.35) * size * 0.23
      drawSceneDot(frame, x, y, 1, line % 3 === 0 ? paper : accent, Math.sin(share * Math.PI) * 0.65)
    }
}

/** A net over hills that flow toward the viewer. */
function drawGraphScene(frame: SceneFrame): void {
  const { context, width, height, time, paper, accent } = frame
  const size = Math.min(width * 0.26, height * 0.34)
  const place = (column: number, row: number): [number, number] => {
    const [side, along] = [column / 10, row / 5 + time * 0.28]
    const noise =
      valueNoise2d(side * 1.5, along) * 0.6 +
      valueNoise2d(side * 3, along * 2) * 0.27 +
      valueNoise2d(side * 6, along * 4) * 0.13
    const slope = cubicInOut(clamp01((Math.abs(side) - 0.18) / 0.82))
    const lift = slope * (noise ** 1.6 * 0.9 + Math.abs(side) * 0.25) + (noise - 0.5) * 0.08
    const x = width * 0.68 + side * size * (0.5 + (1 - row / 23) * 0.5)
    return [x, height * 0.62 - (row / 22) * size * 0.82 - lift * size * 0.62]
  }
  context.lineWidth = 0.65
  for (let row = 0; row < 20; row++) {
    const alpha = 0.5 * (1 - row / 24)
    for (let column = -10; column <= 10; column++) {
      const point = place(column, row)
      context.strokeStyle = `rgba(${accent},${alpha})`
      context.beginPath()
      if (column < 10) {
        context.moveTo(...point)
        context.lineTo(...place(column + 1, row))
      }
      if (row < 19) {
        context.moveTo(...point)
        context.lineTo(...place(column, row + 1))
      }
      context.stroke()
      drawSceneDot(frame, ...point, 0.8, column % 3 === 0 ? paper : accent, alpha + 0.08)
    }
  }
}

/** Sheets that are dealt onto a pile, from both sides in turn. */
function drawLedgerScene(frame: SceneFrame): void {
  const { context, width, height, time, paper, accent } = frame
  const size = Math.min(height * 0.28, width * 0.23)
  const step = (time / 1.35 + 3.5) % 8
  const fade = step > 7 ? 1 - cubicInOut(step - 7) : 1
  for (let sheet = 0; sheet < 7; sheet++) {
    const share = clamp01(step - sheet)
    if (share === 0) continue
    const landed = cubicInOut(share)
    const x = width * 0.7 + (sheet % 2 === 0 ? -1 : 1) * (1 - landed) * size * 1.15
    const y = height * 0.62 - sheet * size * 0.19 - (1 - landed) * size * 0.14
    const half = size * (1 - sheet * 0.04)
    const corners = [
      [x - half, y],
      [x, y - half * 0.34],
      [x + half, y],
      [x, y + half * 0.34],
    ] as const
    context.beginPath()
    for (const corner of corners) context.lineTo(...corner)
    context.closePath()
    context.fillStyle = `rgba(${accent},${0.045 * fade})`
    context.fill()
    context.lineWidth = 1
    context.strokeStyle = `rgba(${sheet === Math.floor(step) ? paper : accent},${0.55 * fade})`
    context.stroke()
    for (const [index, [ax, ay]] of corners.entries()) {
      const [bx, by] = corners[(index + 1) % 4]!
      for (let k = 0; k < 14; k++)
        drawSceneDot(
          frame,
          ax + ((bx - ax) * k) / 14,
          ay + ((by - ay) * k) / 14,
          0.8,
          paper,
          fade * (0.22 + share * 0.2),
        )
    }
  }
}

/** A ball that opens into a flat disc with three arms, and closes again. */
function drawGridScene(frame: SceneFrame): void {
  const { width, height, time, paper, accent } = frame
  const open = cubicInOut(cosineEase(time / 12))
  const bulge = 4 * open * (1 - open)
  const points = SPHERE_POINTS_420.map((from, index) => {
    const angle = ((index % 3) * TAU) / 3 + index * 0.08
    const radius = 0.3 + fract(index * 0.618) * 0.75
    const to = { x: Math.cos(angle) * radius, y: Math.sin(angle) * radius * 0.75, z: from.z * 0.3 }
    const point = {
      x: from.x + (to.x - from.x) * open + Math.sin(time * 0.6 + index) * 0.018,
      y: from.y + (to.y - from.y) * open - bulge * Math.sin(index) * 0.05,
      z: from.z + (to.z - from.z) * open,
    }
    const turned = rotatePoint(point, 0.18 + Math.sin(time * 0.2) * 0.2, 0.2)
    return scenePoint(turned, index % 5 === 0 ? paper : accent, 0.85, 0.9)
  })
  drawProjectedPoints(frame, points, Math.min(width, height) * 0.29)
}

/** Pictures that belong to no service. */
export const ABSTRACT_SCENES: Partial<Record<string, (frame: SceneFrame) => void>> = {
  nodes: drawTwinSpheresScene,
  orbits: drawOrbitsScene,
  pulse: drawPulseScene,
  rings: drawSpiralSphereScene,
  waves: drawWaveLinesScene,
  graph: drawGraphScene,
  ledger: drawLedgerScene,
  grid: drawGridScene,
}
