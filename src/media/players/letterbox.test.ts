import { expect, test } from 'vitest'
import { findPicture, type Rect } from '@/media/players/letterbox'
import { formatPlayerTime, formatSpeed } from '@/media/players/playbackFormats'

const sample = { width: 160, height: 90 }
const video = { width: 1600, height: 900 }

/** A frame of one brightness, with a picture of another inside. */
function frame(around: number, inside: number, { x, y, w, h }: Rect): number[] {
  return Array.from({ length: sample.width * sample.height }, (_, at) => {
    const [column, row] = [at % sample.width, Math.floor(at / sample.width)]
    const within = column >= x && column < x + w && row >= y && row < y + h
    const light = within ? inside : around
    return [light, light, light, 255]
  }).flat()
}

const wide = { x: 0, y: 10, w: 160, h: 70 }

test.each([
  ['bars above and below', frame(0, 180, wide), { rect: { x: 0, y: 100, w: 1600, h: 700 }, warmup: false }],
  ['a lens that is still covered', frame(0, 9, wide), { rect: null, warmup: true }],
  ['no bars', frame(90, 180, wide), { rect: null, warmup: false }],
  ['a thin edge', frame(0, 180, { x: 2, y: 2, w: 156, h: 86 }), { rect: null, warmup: false }],
  ['a small light in the dark', frame(0, 255, { x: 50, y: 25, w: 60, h: 40 }), { rect: null, warmup: false }],
])('%s', (_case, pixels, result) => {
  expect(findPicture(pixels, sample, video)).toEqual(result)
})

test('times and speeds as players show them', () => {
  expect([75.9, 3600, Infinity, -1].map(formatPlayerTime)).toEqual(['1:15', '60:00', '0:00', '0:00'])
  expect([1, 0.30000000000000004].map(formatSpeed)).toEqual(['1×', '0.3×'])
})
