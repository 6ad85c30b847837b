import { afterEach, expect, test, vi } from 'vitest'
import { currentFix, watchFixes } from '@/media/location/geolocation'
import { testGps } from '@/media/testing/gps'

afterEach(() => vi.unstubAllGlobals())

test('beside a running watch a device at rest still knows where it is, and forgets it with the last one', async () => {
  const gps = testGps()
  const seen: number[] = []
  const watch = () => watchFixes({ maximumAge: 0, onFix: ({ lat }) => seen.push(lat), onError() {} })!
  const first = watch()
  gps.moveTo({ latitude: 1, longitude: 2 })
  gps.refusal = 3
  const second = watch()
  expect(seen).toEqual([1, 1])
  first()
  expect(await currentFix()).toMatchObject({ lat: 1, lon: 2 })
  second()
  await expect(currentFix()).rejects.toThrow('GPS не ответил')
})
