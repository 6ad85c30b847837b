/*
 * Tests the planet's shape by recording where its dots land instead of looking at pixels. Both
 * tests compare a flight with the steady planet, dot by dot, which works because all runs draw the
 * same POINTS in the same order.
 */
import { expect, it } from 'vitest'
import { buildThemeSnapshot } from '@/look/canvas/themeSnapshot'
import { defaultLook } from '@/core/theme/palettes'
import { type StageFlight, stageLook } from '@/look/stage/flights'
import { drawPlanetSphere, fibonacciSphere } from '@/look/stage/planetSphere'
import { stagePalette } from '@/look/stage/stagePalette'

const POINTS = fibonacciSphere(900)

/** Where the points of a planet of radius 1 are drawn at its first moment, from the lowest to the top one. */
function places(flight: StageFlight, percent = 0): { x: number; y: number }[] {
  const drawn: { x: number; y: number }[] = []
  // Colours and alpha are just set as properties here. No gradient is needed, as the planet is
  // drawn without a disk and so without a shadow.
  const context = { beginPath() {}, fill() {}, arc: (x: number, y: number) => drawn.push({ x, y }) }
  const planet = { x: 0, y: 0, radius: 1, spin: 0, time: 0 }
  const palette = stagePalette(buildThemeSnapshot(defaultLook(), 'full'))
  const canvas = context as unknown as CanvasRenderingContext2D
  drawPlanetSphere(canvas, POINTS, planet, stageLook(flight, percent), palette, false)
  return drawn
}

it('puts the planet together from the top down while an update loads', () => {
  const whole = places('steady')
  const astray = (percent: number) =>
    places('update-downloading', percent).map(({ x, y }, i) => Math.hypot(x - whole[i]!.x, y - whole[i]!.y))
  // At 40 percent, points with y up to about -0.58 have settled, while those near the bottom
  // haven't started.
  const half = astray(40)
  expect(Math.max(...half.slice(-100))).toBeLessThan(0.01)
  expect(half[100]).toBeGreaterThan(0.05)
  expect(Math.max(...astray(100))).toBeLessThan(0.01)
})

it('breaks into three slabs without a connection', () => {
  const whole = places('steady')
  // Hundredths of the radius. The set also shows that every slab has points and that none moves by
  // another amount.
  const shifts = places('offline').map(({ x }, i) => Math.round(100 * (x - whole[i]!.x)))
  expect(new Set(shifts)).toEqual(new Set([6, -16, 16]))
})
