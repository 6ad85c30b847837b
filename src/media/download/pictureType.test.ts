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
const text = (words: string) => new TextEncoder().encode(words)

test.each([
  ['a photo', png(4000, 4000), 'image/png'],
  ['a picture that would fill the memory', png(20_000, 20_000), undefined],
  ['a bitmap stored downwards', bmp(300, -200), 'image/bmp'],
  ['a huge bitmap', bmp(20_000, -20_000), undefined],
  ['a vector picture', text('<svg xmlns="http://www.w3.org/2000/svg"/>'), undefined],
  ['a picture cut short', png(10, 10).subarray(0, 18), undefined],
  ['nothing', new Uint8Array(), undefined],
])('%s', async (_case, bytes, type) => expect(await pictureType(bytes)).toBe(type))
