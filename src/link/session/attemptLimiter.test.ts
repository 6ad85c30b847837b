import { expect, test } from 'vitest'
import { formatLinkWait, PinAttemptLimiter } from '@/link/session/attemptLimiter'

const SECOND = 1000
const MINUTE = 60 * SECOND
const anna = 'anna@kavinta.test'

test('every fifth wrong password locks longer, the right one forgives', () => {
  const limiter = new PinAttemptLimiter()
  let now = 0
  const locks = Array.from({ length: 20 }, () => {
    const lock = limiter.fail(`${anna}/phone`, now)
    now += lock + 5 * MINUTE // apart from each other, so that nobody else is locked out
    return lock
  })
  expect(locks.filter(Boolean)).toEqual([30 * SECOND, 2 * MINUTE, 10 * MINUTE, 10 * MINUTE])
  for (let at = 0; at < 4; at++) limiter.fail(anna, now)
  limiter.pass(anna)
  expect(limiter.fail(anna, now)).toBe(0)
  expect(limiter.wait(anna, now)).toBe(0)
  expect([formatLinkWait(30_400), formatLinkWait(2 * MINUTE)]).toEqual(['30 с', '2 мин'])
})

test('twenty wrong ones of anybody within ten minutes lock everybody out', () => {
  const limiter = new PinAttemptLimiter()
  const locks = Array.from({ length: 20 }, (_, at) => limiter.fail(`user${at}@kavinta.test`, at))
  expect(locks.filter(Boolean)).toEqual([10 * MINUTE])
  expect(limiter.wait(anna, 19)).toBe(10 * MINUTE)
  expect(limiter.wait(anna, 19 + 10 * MINUTE)).toBe(0)
})

test('it remembers a bounded number of people, and nobody for ever', () => {
  const limiter = new PinAttemptLimiter()
  for (let at = 0; at < 300; at++) limiter.fail(`user${at}@kavinta.test`, at * MINUTE * 0.1)
  expect(limiter.size).toBe(256)
  limiter.fail(anna, 200 * MINUTE)
  expect(limiter.size).toBe(1)
})
