import { fillDisc, type Pen } from '@/look/canvas/shapes'

/* Small pictures of soft dots in space: x to the right, y down, z toward the viewer. */

export const TAU = 2 * Math.PI
/** Spreads whatever is counted with it evenly around a circle. */
export const GOLDEN_ANGLE = 2.399963

export const clamp01 = (value: number): number => Math.max(0, Math.min(1, value))
export const fract = (value: number): number => value - Math.floor(value)
/** From 0 to 1 and back, once in each unit. */
export const cosineEase = (value: number): number => 0.5 - 0.5 * Math.cos(TAU * value)
export const cubicInOut = (value: number): number => (value < 0.5 ? 4 * value ** 3 : 1 - (2 - 2 * value) ** 3 / 2)

export interface Point {
  x: number
  y: number
  z: number
}

/** Colours are red, green and blue as "240,238,231". */
export interface ScenePoint extends Point {
  color: string
  alpha: number
  /** A factor of the dot's radius. */
  size: number
}

export interface SceneInks {
  accent: string
  paper: string
  silver: string
}

/** One picture to draw, in CSS pixels. */
export interface SceneFrame extends SceneInks {
  context: Pen
  width: number
  height: number
  /** Seconds of motion; 0 in a picture that stands still. */
  time: number
}

export const scenePoint = ({ x, y, z }: Point, color: string, alpha = 1, size = 1): ScenePoint => ({
  x,
  y,
  z,
  color,
  alpha,
  size,
})

/** Turns a point about the upright axis, and then tilts it about the one across the screen. */
export function rotatePoint({ x, y, z }: Point, turn: number, tilt: number): Point {
  const [turnSin, turnCos, tiltSin, tiltCos] = [Math.sin(turn), Math.cos(turn), Math.sin(tilt), Math.cos(tilt)]
  const depth = z * turnCos - x * turnSin
  return { x: x * turnCos + z * turnSin, y: y * tiltCos - depth * tiltSin, z: y * tiltSin + depth * tiltCos }
}

/** Evenly spread over a ball of radius 1. */
export const goldenSpherePoints = (count: number): Point[] =>
  Array.from({ length: count }, (_, index) => {
    const y = 1 - (2 * index) / (count - 1)
    const ring = Math.sqrt(Math.max(0, 1 - y * y))
    const angle = index * GOLDEN_ANGLE
    return { x: Math.cos(angle) * ring, y, z: Math.sin(angle) * ring }
  })

export function drawSceneDot(
  { context }: Pick<SceneFrame, 'context'>,
  x: number,
  y: number,
  radius: number,
  color: string,
  alpha: number,
): void {
  if (alpha < 0.01) return
  // Hundreds of them thirty times a second: the same colour text for all is parsed once.
  context.globalAlpha = clamp01(alpha)
  fillDisc(context, x, y, radius, `rgb(${color})`)
  context.globalAlpha = 1
}

export function drawSceneGlow(
  { context, paper, accent }: Pick<SceneFrame, 'context' | 'paper' | 'accent'>,
  x: number,
  y: number,
  radius: number,
  alpha: number,
): void {
  const glow = context.createRadialGradient(x, y, 0, x, y, radius)
  glow.addColorStop(0, `rgba(${paper},${alpha})`)
  glow.addColorStop(0.2, `rgba(${accent},${alpha * 0.65})`)
  glow.addColorStop(1, `rgba(${accent},0)`)
  context.fillStyle = glow
  context.fillRect(x - radius, y - radius, 2 * radius, 2 * radius)
}
