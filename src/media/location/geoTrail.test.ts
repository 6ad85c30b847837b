import { expect, test } from 'vitest'
import { appendGeoTrail, continueTrack, type TrailPoint, updateGeoSpeeds } from '@/media/location/geoTrail'

const now = 1e12
/** About 111 m of latitude. */
const north = { lat: 0.001, lon: 0 }

test('a trail keeps five minutes and forty points', () => {
  const trail: TrailPoint[] = Array.from({ length: 60 }, (_, n) => ({ lat: n, lon: 0, ts: now - (60 - n) * 6000 }))
  const next = appendGeoTrail(trail, north, now)
  expect(next).toHaveLength(40)
  expect(next.at(-1)).toEqual({ ...north, ts: now })
  expect(appendGeoTrail([{ lat: 1, lon: 1, ts: now - 300_000 }], north, now)).toHaveLength(1)
})

test.each([
  ['takes the reported speed', { speed: 12 }, 10, 12, 12],
  ['works it out when the reported one is nearly none', { speed: 0.4 }, 10, 11.12, 11.12],
  ['works it out when the position is rough', { speed: 12, accuracy: 46 }, 10, 11.12, 11.12],
  ['knows none from positions too close in time', {}, 1.1, undefined, undefined],
  ['knows none from positions too far apart in time', {}, 91, undefined, undefined],
  ['counts no leap as the highest speed', { speed: 60 }, 10, 60, undefined],
  ['believes the highest speed that the other device tells', { speed: 12, maxSpeed: 20 }, 10, 12, 20],
])('%s', (_case, told, secondsAgo, speed, maxSpeed) => {
  const before = { lat: 0, lon: 0, ts: now - secondsAgo * 1000, speeds: [] }
  const next = updateGeoSpeeds(before, north, told, now)
  if (speed === undefined) expect(next.speed).toBeUndefined()
  else expect(next.speed).toBeCloseTo(speed, 1)
  if (maxSpeed === undefined) expect(next.maxSpeed).toBeUndefined()
  else expect(next.maxSpeed).toBeCloseTo(maxSpeed, 1)
})

test('the highest speed is forgotten after three hours', () => {
  const fast = continueTrack(undefined, north, { speed: 30 }, now)
  const later = continueTrack(fast, north, { speed: 2 }, now + 3 * 3_600_000)
  expect(later.maxSpeed).toBe(30)
  expect(continueTrack(later, north, { speed: 2 }, now + 3 * 3_600_000 + 1).maxSpeed).toBe(2)
})
