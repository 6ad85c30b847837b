import { expect, test } from 'vitest'
import { withoutCameraNotes } from '@/media/transport/withoutCameraNotes'

const bytes = (...parts: (string | number[])[]) =>
  parts.flatMap((part) => (typeof part === 'string' ? Array.from(part, (letter) => letter.charCodeAt(0)) : part))
const clean = async (content: number[]) =>
  Array.from(new Uint8Array(await (await withoutCameraNotes(new Blob([new Uint8Array(content)]))).arrayBuffer()))

const jpegPiece = (marker: number, content: number[]) => [0xff, marker, 0, content.length + 2, ...content]
/** Held on its side (6), and a place. Both orders of bytes are in use. */
const notes = {
  MM: bytes(
    'Exif\0\0MM',
    [0, 42, 0, 0, 0, 8, 0, 2],
    [1, 15, 0, 2, 0, 0, 0, 4],
    'GPS!',
    [1, 18, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0],
  ),
  II: bytes(
    'Exif\0\0II',
    [42, 0, 8, 0, 0, 0, 2, 0],
    [15, 1, 2, 0, 4, 0, 0, 0],
    'GPS!',
    [18, 1, 3, 0, 1, 0, 0, 0, 6, 0, 0, 0],
  ),
}
const held = bytes('Exif\0\0MM', [0, 42, 0, 0, 0, 8, 0, 1, 1, 18, 0, 3, 0, 0, 0, 1, 0, 6, 0, 0, 0, 0, 0, 0])
const START = [0xff, 0xd8]
const END = [0xff, 0xd9]
const size = jpegPiece(0xc0, [1, 2, 3])
const profile = jpegPiece(0xe2, bytes('ICC_PROFILE\0', [1, 1, 9]))
const pixels = [...jpegPiece(0xda, [5]), 7, 0xff, 0, 0xff, 0xd0, 8]

const pngPiece = (kind: string, content: number[]) => [0, 0, 0, content.length, ...bytes(kind), ...content, 9, 9, 9, 9]
const pngHead = bytes([0x89], 'PNG', [13, 10, 26, 10])
const webpPiece = (kind: string, content: number[]) => bytes(kind, [content.length, 0, 0, 0], content)

test.each<[string, given: number[], left: number[]]>([
  ...(['MM', 'II'] as const).map((order): [string, number[], number[]] => [
    `a photo from a phone (${order}), with a second picture behind it`,
    [
      ...START,
      ...jpegPiece(0xe1, notes[order]),
      ...jpegPiece(0xe1, bytes('http://ns.adobe.com/xap/1.0/\0GPS')),
      ...profile,
      ...jpegPiece(0xfe, bytes('GPS')),
      ...size,
      ...pixels,
      ...size,
      ...pixels,
      ...END,
      ...START,
      ...jpegPiece(0xe1, notes[order]),
      ...END,
    ],
    [...START, ...jpegPiece(0xe1, held), ...profile, ...size, ...pixels, ...size, ...pixels, ...END],
  ]),
  [
    'a JPEG with room between its pieces',
    [...START, 0xff, ...jpegPiece(0xfe, bytes('GPS')), 0, ...size, ...pixels, ...END],
    [...START, ...size, ...pixels, ...END],
  ],
  ['a JPEG that breaks off', [...START, ...jpegPiece(0xfe, [1]), ...size, ...pixels], [...START, ...size, ...pixels]],
  [
    'a PNG',
    [...pngHead, ...pngPiece('IHDR', [1]), ...pngPiece('eXIf', bytes('GPS')), ...pngPiece('IEND', []), 1],
    [...pngHead, ...pngPiece('IHDR', [1]), ...pngPiece('IEND', [])],
  ],
  [
    'a WebP',
    bytes('RIFF', [9, 9, 9, 9], 'WEBP', webpPiece('VP8 ', [1, 0]), webpPiece('EXIF', bytes('GPS')), [0]),
    bytes('RIFF', [9, 9, 9, 9], 'WEBP', webpPiece('VP8 ', [1, 0]), webpPiece('EXIF', [0, 0, 0]), [0]),
  ],
  ['what only begins as a JPEG', [...START, 1, 2, 3, 4], [...START, 1, 2, 3, 4]],
  ['another file', bytes('GPS'), bytes('GPS')],
  ['a text about a place', bytes('The free GPS(55.7558,37.6173)'), bytes('The free GPS(55.7558,37.6173)')],
])('%s keeps its picture', async (_, given, left) => expect(await clean(given)).toEqual(left))

test('a picture that claims to hold megabytes of notes stays as small as it is', async () => {
  const picture = bytes('RIFF', [9, 9, 9, 9], 'WEBP', 'EXIF', [0, 0, 16, 0], 'GPS')
  expect(await clean(picture)).toHaveLength(picture.length)
})

test('a picture of too many pieces isn’t taken apart, and loses the place all the same', async () => {
  const piece = new Uint8Array(pngPiece('tEXt', bytes('GPS(55.7558,37.6173)')))
  const picture = new Blob([new Uint8Array(pngHead), ...Array<Uint8Array<ArrayBuffer>>(100_001).fill(piece)])
  const left = await withoutCameraNotes(picture)
  expect(left.size).toBe(picture.size)
  expect(await left.text()).not.toContain('55.7558')
})
