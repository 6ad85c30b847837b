import { expect, test } from 'vitest'
import { sniffStickerType } from '@/media/stickers/stickerType'

test.each<[string, number[], string, string]>([
  ['a packed animation, whatever it says', [0x1f, 0x8b], 'image/webp', 'tgs'],
  ['a WebP file', [...new TextEncoder().encode('RIFF1234WEBP')], '', 'webp'],
  ['a picture that says what it is', [0, 0], 'image/webp', 'webp'],
  ['something cut short', [0x89, 0x50, 0x4e, 0x47], 'image/jpeg', 'jpeg'],
  ['nothing at all', [], '', 'unknown'],
])('%s', async (_, bytes, declared, kind) => {
  expect(await sniffStickerType(new Blob([new Uint8Array(bytes)]), declared)).toMatchObject({ kind })
})
