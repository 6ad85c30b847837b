import { expect, test } from 'vitest'
import type { Bytes } from '@/core/bytes'
import { withBlankPlace } from '@/media/transport/blankPlace'

/** What a camera writes: which side is up, and a latitude of three fractions. */
function cameraTable(little: boolean): Bytes {
  const bytes = new Uint8Array(96)
  const view = new DataView(bytes.buffer)
  bytes.set(new TextEncoder().encode(little ? 'II*\0' : 'MM\0*'))
  view.setUint32(4, 8, little)
  const entry = (at: number, tag: number, type: number, count: number, value: number) => {
    view.setUint16(at, tag, little)
    view.setUint16(at + 2, type, little)
    view.setUint32(at + 4, count, little)
    view.setUint32(at + 8, value, little)
  }
  view.setUint16(8, 2, little)
  entry(10, 0x112, 4, 1, 6)
  entry(22, 0x8825, 4, 1, 38)
  view.setUint16(38, 1, little)
  entry(40, 2, 5, 3, 56)
  bytes.set(new TextEncoder().encode('latitude-of-three-bytes'), 56)
  return bytes
}

/** In the second of two boxes. */
async function read(content: BlobPart[]): Promise<string> {
  const box = new Blob(content)
  const size = new Uint8Array([0, 0, 0, box.size + 8])
  const file = new Blob([new Uint8Array([0, 0, 0, 20]), 'ftypheic12345678', size, 'moov', box])
  const bare = await withBlankPlace(file)
  expect(bare.size).toBe(file.size)
  return new TextDecoder('latin1').decode(await bare.slice(28).arrayBuffer())
}

test.each([true, false])('the place goes, and the picture stays as it is (little-endian: %s)', async (little) => {
  const [before, after] = ['* pixels ** II*\0 MM\0* ', ' …']
  const table = cameraTable(little)
  const bare = await read([before, table, after])
  expect(bare).not.toContain('three')
  const whole = new TextDecoder('latin1').decode(await new Blob([before, table, after]).arrayBuffer())
  expect(bare.length).toBe(whole.length)
  const changed = Array.from(whole, (char, at) => (char === bare[at] ? [] : [at - before.length])).flat()
  expect([Math.min(...changed), Math.max(...changed)]).toEqual([expect.toSatisfy((at: number) => at >= 38), 78])
})

test.each([
  ['exif:GPSLatitude="55,45.3N" x="7"', 'exif:GPSLatitude="00,00.0N" x="7"'],
  ['<exif:GPSLongitude>37,37.1E</exif>7', '<exif:GPSLongitude>00,00.0E</exif>7'],
  ['©xyz +55.7558+037.6173/ 7', '©xyz +00.0000+000.0000/ 7'],
  ['\0\0\0\x14loci\0\0\0\0place in numbers', `\0\0\0\x14loci${'\0'.repeat(12)} numbers`],
])('also where it stands in words: %s', async (words, bare) => {
  expect(await read([words])).toBe(new TextDecoder('latin1').decode(new TextEncoder().encode(bare)))
})

test.each([
  ['tables', 'II*\0\b\0\0\0\xff\xff\xff\xff'],
  ['boxes', '\0\0\0\bfree'],
])('a file that seems to hold a great many %s keeps nobody waiting', { timeout: 20_000 }, async (_, one) => {
  const file = new Blob([one.repeat(100_000)])
  expect((await withBlankPlace(file)).size).toBe(file.size)
})
