import type { ParticleBuffer } from '@/look/canvas/particles'
import type { Pen } from '@/look/canvas/shapes'

/** Where a figure lies on its canvas, in CSS pixels. */
interface MatterLayout {
  cx: number
  cy: number
  /** How large the figure's unit is at distance 1. */
  span: number
  /** Side of the smallest dots. */
  dot: number
}

/** What the login form takes on a wide page: a column at the left. */
const LOGIN_COLUMN = { least: 96, share: 0.1, width: 360 }

/** In the middle for the splash, else beside the login form, or above it where the page is narrow. */
export function matterLayout(width: number, height: number, centered: boolean): MatterLayout {
  const isWide = width >= 900
  const dot = isWide ? 1.45 : 1.2
  const shorter = Math.min(width, height)
  if (centered) return { cx: width / 2, cy: 0.44 * height, span: 0.46 * shorter, dot }
  if (!isWide) return { cx: width / 2, cy: Math.min(0.22 * height, 190), span: 0.3 * shorter, dot }
  const column = Math.max(LOGIN_COLUMN.share * width, LOGIN_COLUMN.least) + LOGIN_COLUMN.width
  const rest = Math.max(1, width - column)
  return { cx: column + rest / 2, cy: height / 2, span: 0.62 * Math.min(rest, height), dot }
}

export type MatterColours = readonly [silver: string, gold: string, sand: string]

/** Of every 17 particles 10 are silver, 5 golden and 2 sandy. */
const SHARES = [
  { from: 7, to: 17 },
  { from: 2, to: 7 },
  { from: 0, to: 2 },
]

/** Draws n particles, turned by yaw and tilted by pitch; one path for each colour. */
export function drawPointCloud(
  context: Pen,
  buffer: ParticleBuffer,
  n: number,
  yaw: number,
  pitch: number,
  { cx, cy, span, dot }: MatterLayout,
  colours: MatterColours,
): void {
  const [cosYaw, sinYaw, cosPitch, sinPitch] = [Math.cos(yaw), Math.sin(yaw), Math.cos(pitch), Math.sin(pitch)]
  for (const [group, { from, to }] of SHARES.entries()) {
    context.beginPath()
    for (let start = 0; start < n; start += 17) {
      for (let i = start + from; i < start + to && i < n; i++) {
        const [x, y, z] = [buffer[3 * i]!, buffer[3 * i + 1]!, buffer[3 * i + 2]!]
        const away = x * sinYaw + z * cosYaw
        const depth = 2.7 + y * sinPitch + away * cosPitch
        if (depth < 0.35) continue
        const scale = span / depth
        const side = dot + 0.45 * Math.max(0, 1.4 - depth)
        const left = cx + (x * cosYaw - z * sinYaw) * scale - side / 2
        context.rect(left, cy - (y * cosPitch - away * sinPitch) * scale - side / 2, side, side)
      }
    }
    context.fillStyle = `rgba(${colours[group]}, 0.9)`
    context.fill()
  }
}
