import { expect, test } from 'vitest'
import { mp3LengthMs } from '@/music/player/mp3Length'

/** Silence at 44,100 samples a second and 128 kbit/s. */
function frames(count: number): Uint8Array {
  const bytes = new Uint8Array(417 * count)
  for (let at = 0; at < bytes.length; at += 417) bytes.set([0xff, 0xfb, 0x90, 0x00], at)
  return bytes
}
const join = (...pieces: Uint8Array[]) => Uint8Array.from(pieces.flatMap((piece) => [...piece]))
const seconds = (bytes: Uint8Array) => Math.round(mp3LengthMs(bytes) / 1000)

test('all pieces of a joined MP3 count, and nothing between them', () => {
  const tag = join(new TextEncoder().encode('ID3'), new Uint8Array(1000).fill(0xff), frames(1).subarray(0, 4), tagEnd)
  expect(seconds(frames(383))).toBe(10)
  expect(seconds(join(tag, frames(383), tag, frames(766)))).toBe(30)
  expect(seconds(new Uint8Array(5000).fill(0xff))).toBe(0)
  expect(seconds(new Uint8Array())).toBe(0)
})

const tagEnd = new Uint8Array(500)
