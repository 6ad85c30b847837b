import { expect, test } from 'vitest'
import { flow, kick, lean, type Liquid, liquidShape, STILL } from '@/look/liquid/liquid'

const after = (seconds: number, liquid: Liquid) =>
  Array.from({ length: seconds * 30 }).reduce<Liquid>((now) => flow(now, 1 / 30, false), liquid)

test('the surface leans where the pointer asks, and settles there', () => {
  expect(after(3, lean(STILL, 1, 0)).tilt).toBeCloseTo(5, 2)
  expect(after(3, STILL).tilt).toBe(0)
})

test('no kick empties the glass', () => {
  const wild = Array.from({ length: 20 }).reduce<Liquid>((now) => kick(now, 13), STILL)
  expect(wild.velocity).toBe(40)
  expect(Math.abs(flow(wild, 0.05, false).tilt)).toBeLessThanOrEqual(10)
  expect(liquidShape(wild).front).toMatch(/^M5\.00 [\d.]+L.*L59 62L5 62Z$/)
})
