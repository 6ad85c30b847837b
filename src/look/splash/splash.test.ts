/*
 * Checks the splash's dot lettering, its figure placement and its particle shapes by their
 * numbers, without drawing anything.
 */
import { expect, it } from 'vitest'
import { layoutDotTitle } from '@/look/splash/dotGlyphs'
import { buildMatterShape, MATTER_SHAPES } from '@/look/splash/matterShapes'
import { matterLayout } from '@/look/splash/pointCloud'

it('sets a word in dots', () => {
  const dots = layoutDotTitle('tremzor', 440, 92)
  expect(dots[0]).toEqual({ x: 15.5, y: 26 }) // cells of 10, from 10.5 and 21 on
  expect(Math.max(...dots.map(({ x }) => x))).toBeCloseTo(424.5)
  expect(layoutDotTitle('Ж', 440, 92)).toEqual(layoutDotTitle('I', 440, 92))
})

it('keeps figures clear of the login form', () => {
  // The column is the larger of 128 and 96, plus 360, so 488; half of the remaining 792 puts the
  // middle at 884.
  expect(matterLayout(1280, 800, false)).toMatchObject({ cx: 884, cy: 400 }) // right of 128 + 360
  expect(matterLayout(390, 844, false)).toMatchObject({ cx: 195, cy: expect.closeTo(185.68) as number })
  expect(matterLayout(390, 1000, false).cy).toBe(190)
})

it.each(MATTER_SHAPES)('places every particle of %s', (name) => {
  for (const n of [1600, 6400]) {
    // A slot left unwritten stays NaN, and as NaN < 6 is false, the check below catches it.
    const buffer = new Float32Array(3 * n).fill(NaN)
    buildMatterShape(buffer, n, name)
    expect(buffer.every((value) => Math.abs(value) < 6)).toBe(true)
  }
})
