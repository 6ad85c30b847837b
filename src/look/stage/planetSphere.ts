/*
 * Draws the planet as dots on a 2D canvas. Each point is turned by the spin, tilted and flattened
 * with perspective, and only then moved by the look's effects: slabs, scan line, ridge and
 * looseness. The same effects feed its colour, light and size. Points keep their order and their
 * random traits, so nothing is stored from frame to frame.
 */
import { channels } from '@/core/theme/colour'
import { fibonacciPoint } from '@/look/canvas/particles'
import { createPlanetRandom } from '@/look/canvas/random'
import { fillDisc } from '@/look/canvas/shapes'
import type { StageLook } from '@/look/stage/flights'
import type { StagePalette } from '@/look/stage/stagePalette'

interface StagePoint {
  x: number
  y: number
  z: number
  /** 0 to 1: how far it strays when it is loose. */
  drift: number
  /** -0.5 to 0.5. */
  side: number
}

const SPHERE_TILT = 0.55
const [SIN_TILT, COS_TILT] = [Math.sin(SPHERE_TILT), Math.cos(SPHERE_TILT)]

export function fibonacciSphere(count: number): StagePoint[] {
  // The fixed seed gives every point the same drift and side on each run.
  const random = createPlanetRandom(1346458451)
  return Array.from({ length: count }, (_, i) => {
    const [x, y, z] = fibonacciPoint(i, count)
    return { x, y, z, drift: random(), side: random() - 0.5 }
  })
}

interface Planet {
  x: number
  y: number
  radius: number
  /** Radians. */
  spin: number
  /** Seconds. */
  time: number
}

/** Hides the disk where the planet is before it. */
function drawShadow(
  context: CanvasRenderingContext2D,
  { x, y, radius }: Planet,
  look: StageLook,
  ground: string,
): void {
  const { fracture, loose, assembly } = look
  const reach = radius * (1.12 - 0.14 * fracture)
  // Whole, the shadow hides the disk fully. Fractured it drops to 0.23, and loose with nothing
  // assembled to 0.57, so the disk shines through the gaps.
  const opacity = Math.max(0, 1 - 0.77 * fracture - 0.43 * loose * (1 - assembly))
  const shadow = context.createRadialGradient(x, y, 0.62 * reach, x, y, reach)
  shadow.addColorStop(0, `rgba(${ground}, ${opacity})`)
  shadow.addColorStop(0.75, `rgba(${ground}, ${opacity})`)
  shadow.addColorStop(1, `rgba(${ground}, 0)`)
  fillDisc(context, x, y, reach, shadow)
}

/** How far a point still is from its place. Points settle from the top down. */
function looseness(y: number, { loose, assembly }: StageLook): number {
  // A point starts to settle at an assembly of 0.38 * (y + 1) and needs 0.24 more. At 0.4, y = -1
  // (the top) is in place, y = 0 has barely begun and y = 1 hasn't started; the last one arrives
  // exactly at 1.
  const settled = Math.max(0, Math.min(1, (assembly - (0.76 * (y + 1)) / 2) / 0.24))
  return loose * (1 - settled * settled * (3 - 2 * settled))
}

/** @param overDisk a disk of particles shines behind the planet */
export function drawPlanetSphere(
  context: CanvasRenderingContext2D,
  points: readonly StagePoint[],
  planet: Planet,
  look: StageLook,
  { background, surface }: StagePalette,
  overDisk: boolean,
): void {
  const { radius, spin, time } = planet
  const { brightness, pointSize, fracture, scan, ridge, accent } = look
  if (overDisk) drawShadow(context, planet, look, channels(background))
  const [sinSpin, cosSpin] = [Math.sin(spin), Math.cos(spin)]
  const [sinRidge, cosRidge] = [Math.sin(1.4 * time), Math.cos(1.4 * time)]
  const scanLine = 0.76 * Math.sin(1.85 * time)

  for (const { x, y, z, drift, side } of points) {
    const turned = x * sinSpin + z * cosSpin
    const depth = y * SIN_TILT + turned * COS_TILT
    const near = 1.7 / (2.4 + depth)
    const flatX = (x * cosSpin - z * sinSpin) * near
    const flatY = (y * COS_TILT - turned * SIN_TILT) * near

    // Cut by height on the screen, so the gaps stay level while the planet spins. At fracture 1
    // the slabs shift by 0.06, -0.16 and 0.16 from top to bottom.
    const slab = flatY < -0.21 ? -1 : flatY > 0.21 ? 1 : 0
    const shift = fracture * (slab === 0 ? -0.16 : 0.11 + 0.05 * slab)
    // A slanted band that fades to nothing about 0.17 away from the line.
    const lit = scan * Math.max(0, 1 - 5.8 * Math.abs(flatY + 0.48 * flatX - scanLine)) ** 2
    const free = looseness(y, look)
    const crest = ridge * Math.max(0, 1 - 7 * Math.abs(y)) * (0.68 + 0.32 * (x * cosRidge + z * sinRidge))

    const spread = 1 + free * (0.08 + 0.64 * drift) + 0.2 * lit + 0.17 * crest
    const swirl = free * (0.26 + 0.2 * drift)
    const right = flatX * spread - flatY * swirl + shift + 0.07 * lit
    const down =
      flatY * (spread - 0.1 * free) + flatX * swirl + 0.16 * slab * fracture - 0.055 * lit + 0.18 * free * side

    // Capped at 1, as it picks one of nine steps, 0 to 8.
    const tone = Math.min(1, accent * (slab === 0 ? 0.45 : 0.3) + 0.54 * free * drift + 0.85 * crest)
    const colour =
      lit > 0.06 ? surface.scan[Math.round(8 * lit)] : surface[depth > 0.35 ? 'near' : 'far'][Math.round(8 * tone)]
    const light = (0.2 + 0.32 * (depth + 1)) * brightness * (1 - 0.42 * free + 1.25 * lit + 0.9 * crest)
    const size = (0.7 + 0.75 * (depth + 1)) * pointSize * (1 - 0.51 * free + 0.42 * lit + 0.3 * crest)
    // Canvas ignores an alpha outside 0 to 1 and would keep the previous dot's.
    context.globalAlpha = Math.max(0, Math.min(1, light))
    fillDisc(
      context,
      planet.x + radius * right,
      planet.y + radius * down,
      Math.max(0, size),
      colour ?? surface.near[8]!,
    )
  }
  // Else the next frame's shadow would be painted with the last dot's alpha.
  context.globalAlpha = 1
}
