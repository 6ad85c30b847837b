import { expect, test } from 'vitest'
import { leavingFile } from '@/media/outbox/leavingFile'

const START = new Uint8Array([0xff, 0xd8])
const photo = new Blob([START, new Uint8Array([0xff, 0xfe, 0, 5]), 'GPS', new Uint8Array([0xff, 0xd9])])

test.each([
  ['a photo', {}],
  ['one whose source names no type', { mime: 'application/octet-stream', mediaKind: 'file' }],
  ['a sticker', { mediaKind: 'sticker' }],
  ['a forwarded one', { mediaKind: 'image' }],
] as const)('%s leaves without what the camera wrote', async (_, about) => {
  const { file } = await leavingFile({ file: photo, name: 'a', mime: 'image/jpeg', ...about })
  expect(file.size).toBe(4)
})

test('without compression the file leaves as it was picked', async () => {
  const picked = { file: photo, name: 'a', mime: 'image/jpeg', mediaKind: 'file', asPicked: true } as const
  expect((await leavingFile(picked)).file).toBe(photo)
})
