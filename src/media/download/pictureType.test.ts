import { expect, test } from 'vitest'
import { pictureType } from '@/media/download/pictureType'

const png = (width: number, height: number) => {
  const bytes = new Uint8Array(40)
  bytes.set([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a, 0, 0, 0, 13, 0x49, 0x48, 0x44, 0x52])
  const view = new DataView(bytes.buffer)
  view.setUint32(16, width)
  view.setUint32(20, height)
  return bytes
}
const bmp = (width: number, height: number) => {
  const bytes = new Uint8Array(54)
  bytes.set([0x42, 0x4d])
  const view = new DataView(bytes.buffer)
  view.setInt32(18, width, true)
  view.setInt32(22, height, true)
  return bytes
}
/** A head of one pixel, a comment, and a frame of that side. */
const gif = (side: number) => {
  const frame = [0x2c, 0, 0, 0, 0, side & 255, side >> 8, side & 255, side >> 8, 0]
  const head = [...text('GIF89a'), 1, 0, 1, 0, 0x80, 0, 0, ...Array<number>(6).fill(0)]
  return new Uint8Array([...head, 0x21, 0xfe, 1, 0x2c, 0, ...frame])
}
/** Behind a marker that has no length stands the head that is drawn; who gives it one finds only the small head. */
const jpeg = (side: number) => {
  const head = (size: number) => [0xff, 0xc0, 0, 11, 8, size >> 8, size & 255, size >> 8, size & 255, 1, 1, 0x11, 0]
  return new Uint8Array([0xff, 0xd8, 0xff, 0xd0, 0, 15, ...head(side), ...head(16)])
}
const text = (words: string) => new TextEncoder().encode(words)

test.each([
  ['a photo', png(4000, 4000), 'image/png'],
  ['a picture that would fill the memory', png(20_000, 20_000), undefined],
  ['a moving picture', gif(300), 'image/gif'],
  ['one whose frame is larger than its head says', gif(20_000), undefined],
  ['a photo with two heads', jpeg(300), 'image/jpeg'],
  ['a photo whose true head is hidden', jpeg(20_000), undefined],
  ['a bitmap stored downwards', bmp(300, -200), 'image/bmp'],
  ['a huge bitmap', bmp(20_000, -20_000), undefined],
  ['a vector picture', text('<svg xmlns="http://www.w3.org/2000/svg"/>'), undefined],
  ['a picture cut short', png(10, 10).subarray(0, 18), undefined],
  ['nothing', new Uint8Array(), undefined],
])('%s', async (_case, bytes, type) => expect(await pictureType(bytes)).toBe(type))
