import { expect, test } from 'vitest'
import type { Bytes } from '@/core/bytes'
import { withBlankPlace } from '@/media/transport/blankPlace'
import { mayTellPlace, withoutCameraNotes } from '@/media/transport/withoutCameraNotes'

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
  ['[latitude: 55.755800] [longtitude: 37.617300]', '[latitude: 00.000000] [longtitude: 00.000000]'],
  ['GPS(37.6173,55.7558,12) 7 HOME (2019)', 'GPS(00.0000,00.0000,00) 7 HOME (2019)'],
  ['$GPRMC,092750.0,A,5545.3,N,03737.1,E*7', '$GPRMC,000000.0,A,0000.0,N,00000.0,E*7'],
  ['\0\0\0\x14loci\0\0\0\0place in numbers', `\0\0\0\x14loci${'\0'.repeat(12)} numbers`],
])('also where it stands in words: %s', async (words, bare) => {
  expect(await read([words])).toBe(new TextDecoder('latin1').decode(new TextEncoder().encode(bare)))
})

/** More than is read as a whole. */
const PICTURES = new Uint8Array(33 * 1024 * 1024).fill(120)
const textOf = async (file: Blob) => new TextDecoder('latin1').decode(await file.arrayBuffer())

test.each([
  ['a raw photo', '', cameraTable(true)],
  ['a film with subtitles', '\x02\x10\x01\0mdat', 'GPS(37.6173,55.7558)'],
  ['a film of another kind', '\x1aE\xdf\xa3', 'LOCATION +55.7558+037.6173/'],
])('%s of any length loses it, and nothing else', { timeout: 20_000 }, async (_, head, place) => {
  const parts = head
    ? [new Uint8Array(Array.from(head, (letter) => letter.charCodeAt(0))), PICTURES, place, PICTURES.slice(0, 999)]
    : [place, PICTURES]
  const file = new Blob(parts)
  const bare = await textOf(await withoutCameraNotes(file))
  expect(bare.length).toBe(file.size)
  expect(bare).not.toMatch(/three|55\.7558/)
  expect(bare.replace(/[^x]/g, '').length).toBe(PICTURES.length + (head ? 999 : 0))
})

test('a photo that names the same bytes again and again is done at once', async () => {
  const table = new Uint8Array(12_000)
  const view = new DataView(table.buffer)
  table.set(new TextEncoder().encode('II*\0'))
  view.setUint32(4, 8, true)
  view.setUint16(8, 1, true)
  view.setUint16(10, 0x8825, true)
  view.setUint32(18, 22, true)
  view.setUint16(22, 900, true)
  for (let entry = 24; entry < 24 + 900 * 12; entry += 12) {
    view.setUint16(entry + 2, 1, true)
    view.setUint32(entry + 4, 20_000_000, true)
    view.setUint32(entry + 8, 12_000_000, true)
  }
  const file = new Blob([...Array<Bytes>(1000).fill(table), PICTURES])
  expect((await withoutCameraNotes(file)).size).toBe(file.size)
})

test.each([
  ['a phone', 'mp4a', false],
  ['a camera on a helmet', 'gpmd', true],
])('the user learns whether the film of %s may go on telling the place', async (_, track, tells) => {
  const film = ['\0\0\0\x0cftypisom', '\0\0\0\x0cmdat....', `\0\0\0\x10moov....${track}`]
  expect(await mayTellPlace(new Blob(film))).toBe(tells)
})

test('a photo leaves without the film that the phone made around it', async () => {
  const file = new Blob([
    new Uint8Array([0, 0, 0, 12]),
    'ftypheic',
    new Uint8Array([0, 0, 0, 28]),
    'mpvd....voices and films',
    'moov',
  ])
  expect(await textOf(await withoutCameraNotes(file))).toBe(
    `\0\0\0\x0cftypheic\0\0\0\x1cmpvd....voic${'\0'.repeat(12)}moov`,
  )
})

test.each([
  ['tables', 'II*\0\b\0\0\0\xff\xff\xff\xff'],
  ['boxes', '\0\0\0\bfree'],
])('a file that seems to hold a great many %s keeps nobody waiting', { timeout: 20_000 }, async (_, one) => {
  const file = new Blob([one.repeat(100_000)])
  expect((await withBlankPlace(file)).size).toBe(file.size)
})
