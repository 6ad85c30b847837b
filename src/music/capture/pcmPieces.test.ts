import { expect, test } from 'vitest'
import { framesOf, isAudible } from '@/music/capture/pcmPieces'

test.each([
  ['nothing', undefined],
  ['a text', '1234'],
  ['what only says that it has bytes', { byteLength: 4 }],
  ['an empty piece', new Uint8Array()],
  ['half a frame', new Uint8Array(2)],
  ['a frame and a half', new ArrayBuffer(6)],
])('hostile pieces of sound are no frames: %s', (_what, pcm) => {
  expect(framesOf(pcm)).toBeNull()
})

test.each([
  [[128, -128], false],
  [[129, 0], true],
  [[0, -129], true],
  [[0, -32_768], true],
])('samples of %s are heard: %s, also where they stand at an odd place', (samples, heard) => {
  const bytes = new Uint8Array(5)
  const view = new DataView(bytes.buffer)
  for (const [at, sample] of samples.entries()) view.setInt16(1 + 2 * at, sample, true)
  expect(isAudible(framesOf(bytes.subarray(1))!)).toBe(heard)
})
