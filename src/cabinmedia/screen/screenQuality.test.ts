import { expect, test } from 'vitest'
import { normalizeScreenShareOptions, screenShareQuality } from '@/cabinmedia/screen/screenQuality'

test.each([
  [1, '1080p', 5, '1920×1080 5 1200000'],
  [2, 'source', 60, '1920×1080 30 4000000'],
  [1, '720p', 30, '1280×720 30 1700000'],
  [4, '1080p', 60, '1280×720 30 1700000'],
  [5, '1080p', 60, '1280×720 15 900000'],
] as const)('%d viewers of %s at %d pictures a second get %s', (viewers, resolution, rate, result) => {
  const { width, height, frameRate, maxBitrate } = screenShareQuality(viewers, resolution, rate)
  expect(`${width}×${height} ${frameRate} ${maxBitrate}`).toBe(result)
})

test('odd wishes become possible ones', () => {
  expect(normalizeScreenShareOptions({ frameRate: 90 })).toEqual({ resolution: '1080p', frameRate: 60, hint: 'motion' })
  expect(normalizeScreenShareOptions({ frameRate: 0.2 }).frameRate).toBe(1)
})
