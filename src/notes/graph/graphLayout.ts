import type { GraphArea } from '@/notes/graph/graphModel'

export const GRAPH_STAGE_WIDTH = 960
export const GRAPH_STAGE_HEIGHT = 600
export const GOLDEN_ANGLE = Math.PI * (3 - Math.sqrt(5))
export const GRAPH_PARTICLES_MAX = 96
export const TINTS = 6

export interface PlacedArea {
  area: GraphArea
  x: number
  y: number
  radius: number
  tint: number
}

const GAP = 20
const MOST_TRIES = 8000

/** The first free place on a spiral from the middle. */
function placeFor(radius: number, placed: readonly PlacedArea[]): { x: number; y: number } {
  let x = 0
  let y = 0
  for (let step = 0; step < MOST_TRIES; step++) {
    const distance = Math.sqrt(step) * 12
    x = Math.cos(step * GOLDEN_ANGLE) * distance
    y = Math.sin(step * GOLDEN_ANGLE) * distance
    if (placed.every((other) => Math.hypot(other.x - x, other.y - y) >= radius + other.radius + GAP)) break
  }
  return { x, y }
}

/** Puts areas side by side and fits them into the stage. */
export function layoutGraphAreas(areas: readonly GraphArea[]): PlacedArea[] {
  const placed: PlacedArea[] = []
  for (const [index, area] of areas.entries()) {
    const radius = Math.min(156, 52 + Math.sqrt(area.nodes.length) * 11)
    placed.push({ area, radius, tint: index % TINTS, ...placeFor(radius, placed) })
  }
  if (placed.length === 0) return placed
  const left = Math.min(...placed.map(({ x, radius }) => x - radius))
  const right = Math.max(...placed.map(({ x, radius }) => x + radius))
  const top = Math.min(...placed.map(({ y, radius }) => y - radius))
  const bottom = Math.max(...placed.map(({ y, radius }) => y + radius))
  const scale = Math.min((GRAPH_STAGE_WIDTH - 120) / (right - left), (GRAPH_STAGE_HEIGHT - 100) / (bottom - top), 1.5)
  return placed.map((area) => ({
    ...area,
    radius: area.radius * scale,
    x: GRAPH_STAGE_WIDTH / 2 + (area.x - (left + right) / 2) * scale,
    y: GRAPH_STAGE_HEIGHT / 2 + (area.y - (top + bottom) / 2) * scale,
  }))
}

/** A soft outline, always the same for the same area. */
export function areaBlobPath({ area, x, y, radius }: PlacedArea): string {
  let seed = 0
  for (const char of area.id) seed += char.codePointAt(0)!
  const points = Array.from({ length: 12 }, (_, index) => {
    const angle = (index * Math.PI) / 6
    const distance = radius * (0.94 + 0.08 * Math.sin(2.1 * index + seed))
    return { x: x + Math.cos(angle) * distance, y: y + Math.sin(angle) * distance * 0.84 }
  })
  const middle = (index: number) => {
    const [a, b] = [points[index % 12]!, points[(index + 1) % 12]!]
    return `${((a.x + b.x) / 2).toFixed(1)} ${((a.y + b.y) / 2).toFixed(1)}`
  }
  const curves = points.map((point, index) => `Q${point.x.toFixed(1)} ${point.y.toFixed(1)} ${middle(index)}`)
  return `M${middle(11)}${curves.join('')}Z`
}
