import { expect, test } from 'vitest'
import { addClockSample, bestClockSample, type ClockSample } from '@/music/clock/clockEstimate'

/** An exchange that ended at `at`, with the host's clock ahead by `offset`. */
const exchange = (at: number, roundTrip: number, offset = 7000, late = 0): ClockSample => ({
  t1: at - roundTrip - 3,
  t2: at - roundTrip / 2 - 3 + offset + late,
  t3: at - roundTrip / 2 + offset + late,
  t4: at,
})
const collect = (...samples: ClockSample[]) =>
  samples.reduce<readonly ClockSample[]>((all, one) => addClockSample(all, one), [])

test.each([
  ['the later of two that are equally fast', [40, 44], 44],
  ['the clearly faster one', [40, 46], 40],
  ['the faster one that came later', [46, 40], 40],
])('goes by %s', (_case, [first, second], rttMs) => {
  expect(bestClockSample(collect(exchange(1000, first!), exchange(2000, second!)))).toMatchObject({
    rttMs,
    offsetMs: 7000,
    samples: 2,
  })
})

test('keeps the newest 24 of ten minutes', () => {
  const many = collect(...Array.from({ length: 25 }, (_, i) => exchange(1000 * i, 40)))
  expect(many.map(({ t4 }) => t4)).toEqual(Array.from({ length: 24 }, (_, i) => 1000 * (i + 1)))
  expect(addClockSample(many, exchange(620_000, 40))).toHaveLength(6)
  expect(bestClockSample([])).toBeNull()
})

test.each([-1, 30_001, Number.NaN])('a round trip of %s ms only takes the old ones away', (roundTrip) => {
  const kept = collect(exchange(0, 40), exchange(500_000, 40))
  expect(addClockSample(kept, exchange(601_000, roundTrip))).toEqual([kept[1]])
})

test('a clock that was set is noticed at once, a slow answer changes nothing', () => {
  const before = collect(exchange(1000, 40), exchange(2000, 400))
  expect(bestClockSample(addClockSample(before, exchange(3000, 900, 7000, 400)))!.offsetMs).toBe(7000)
  // Wide enough to hold both times, the slow one is from before all the same.
  const after = addClockSample(collect(exchange(500, 400), exchange(1000, 40)), exchange(3000, 80, 7150))
  expect(after).toHaveLength(1)
  expect(bestClockSample(after)!.offsetMs).toBe(7150)
})
