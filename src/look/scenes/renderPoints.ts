import type { Rgb } from '@/core/theme/colour'
import { dotPicture } from '@/look/scenes/dotPicture'
import {
  clamp01,
  drawSceneDot,
  drawSceneGlow,
  type Point,
  rotatePoint,
  type SceneFrame,
  type ScenePoint,
} from '@/look/scenes/scenePoints'

const CAMERA = 5.5

/** How far each emblem reaches, and how high it looks where that is less. */
export const serviceSceneRadius = {
  vpn: { radius: 1.4 },
  link: { radius: 1.75, height: 1.34 },
  zozazud: { radius: 1.45 },
  partner: { radius: 1.57 },
  shop: { radius: 1.47 },
  sos: { radius: 1.4 },
  shuttle: { radius: 1.42 },
  cabin: { radius: 1.4 },
} satisfies Record<string, { radius: number; height?: number }>

export type ServiceSceneKind = keyof typeof serviceSceneRadius

interface Projected extends Point {
  /** Things near the viewer are larger by this. */
  nearness: number
  from: ScenePoint
}

const farthestFirst = (a: Point, b: Point) => a.z - b.z

/** Draws an emblem as large as the box allows. */
export function renderServicePoints(
  frame: SceneFrame,
  points: readonly ScenePoint[],
  turn: number,
  tilt: number,
  kind: ServiceSceneKind,
): void {
  const { context, width, height, accent, paper, silver } = frame
  const { radius, height: seen }: { radius: number; height?: number } = serviceSceneRadius[kind]
  const reach = (radius * CAMERA) / Math.sqrt(CAMERA ** 2 - radius ** 2)
  const scale = Math.max(0, Math.min((width / 2 - 16) / reach, (height / 2 - 14) / (seen ?? reach)))
  if (scale === 0) return
  const projected = points.map((from): Projected => {
    const { x, y, z } = rotatePoint(from, turn, tilt)
    const nearness = CAMERA / (CAMERA - z)
    return { x: x * nearness, y: y * nearness, z, nearness, from }
  })
  const picture = dotPicture(context)
  const inks = new Map(
    [accent, paper, silver].map((ink) => [ink, ink.split(',').map(Number) as readonly number[] as Rgb]),
  )
  for (const { x, y, z, nearness, from } of projected.toSorted(farthestFirst)) {
    const depth = clamp01((z + 1.8) / 3.6)
    const dot = Math.min(2.3, (0.52 + depth * 0.7) * from.size * nearness)
    const alpha = from.alpha * (0.28 + 0.72 * depth ** 1.1)
    picture.add(width / 2 + x * scale, height / 2 + y * scale, dot, inks.get(from.color)!, alpha)
  }
  picture.show()
  context.globalCompositeOperation = 'destination-over'
  drawSceneGlow(frame, width / 2, height / 2, Math.min(width, height) * 0.4, 0.045)
  context.globalCompositeOperation = 'source-over'
}

/** Draws points that are turned already, right of the middle unless told otherwise. */
export function drawProjectedPoints(
  frame: SceneFrame,
  points: readonly ScenePoint[],
  scale: number,
  { x: left = frame.width * 0.69, y: top = frame.height * 0.52, camera = 3.5 } = {},
): void {
  for (const { x, y, z, color, alpha, size } of points.toSorted(farthestFirst)) {
    const nearness = camera / (camera - z)
    const depth = clamp01((z + 1.1) / 2.2)
    const dot = Math.max(0.45, Math.min(2.6, (0.45 + depth * 0.95) * nearness * size))
    const light = (0.09 + 0.8 * depth ** 1.55) * alpha
    drawSceneDot(frame, left + x * scale * nearness, top + y * scale * nearness, dot, color, light)
  }
}
