import { expect, test } from 'vitest'
import { formatDistance, formatMaxSpeed, formatSeenAgo, formatSpeedKmh, formatTravelTime } from '@/media/map/mapFormats'

test.each([
  [999.4, '999 м'],
  [999.6, '1.0 км'],
  [1000, '1.0 км'],
  [9940, '9.9 км'],
  [9960, '10 км'],
  [10_000, '10 км'],
])('%d m is %s', (metres, text) => expect(formatDistance(metres)).toBe(text))

test.each([
  [83, 5, '<1 мин'],
  [84, 5, '1 мин'],
  [4950, 5, '59 мин'],
  [5000, 5, '1 ч 0 мин'],
  [9975, 5, '2 ч 0 мин'], // 119.7 minutes
  [100_000, 40, '2 ч 30 мин'],
])('%d m at %d km/h take %s', (metres, kmh, text) => expect(formatTravelTime(metres, kmh)).toBe(text))

test.each([
  [-3000, 'сейчас'],
  [4000, 'сейчас'],
  [5000, '5 сек назад'],
  [59_000, '59 сек назад'],
  [60_000, '1 мин назад'],
  [3 * 3_600_000, '3 ч назад'],
])('%d ms ago is %s', (age, text) => expect(formatSeenAgo(1e12, 1e12 + age)).toBe(text))

test.each([
  [undefined, '', 'пока нет'],
  [NaN, '', 'пока нет'],
  [0.39, '', 'пока нет'],
  [0.4, '1 км/ч', 'пока нет'],
  [0.5, '2 км/ч', '2 км/ч'],
  [10, '36 км/ч', '36 км/ч'],
])('%d m/s is "%s" now and "%s" at most', (speed, now, most) => {
  expect(formatSpeedKmh(speed)).toBe(now)
  expect(formatMaxSpeed(speed)).toBe(most)
})
