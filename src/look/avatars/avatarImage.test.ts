import { describe, expect, it } from 'vitest'
import { toBase64 } from '@/core/bytes'
import { normalizeAvatarRecord, validateAvatarPng } from '@/look/avatars/avatarImage'
import { avatarToneIndex } from '@/look/avatars/avatarTone'
import { cropSquare, loadPhotoFile } from '@/look/avatars/photoCrop'
import { pngHeader } from '@/look/testing/pngHeader'

const urlOf = (bytes: Uint8Array) => `data:image/png;base64,${toBase64(bytes)}`

describe('avatar picture', () => {
  it.each([
    ['the largest', urlOf(pngHeader(512, 512, 131072)), true],
    ['one byte more', urlOf(pngHeader(512, 512, 131073)), false],
    ['too wide', urlOf(pngHeader(513, 512)), false],
    ['without a height', urlOf(pngHeader(9, 0)), false],
    ['cut off', urlOf(pngHeader(9, 9, 23)), false],
    ['no PNG at all', urlOf(pngHeader(9, 9).fill(0, 0, 1)), false],
    ['a line break', `${urlOf(pngHeader(9, 9))}\n`, false],
    ['parameters', urlOf(pngHeader(9, 9)).replace(';', ';charset=utf-8;'), false],
    ['another type', urlOf(pngHeader(9, 9)).replace('png', 'jpeg'), false],
  ])('%s', (_name, dataUrl, accepted) => expect(validateAvatarPng(dataUrl) !== undefined).toBe(accepted))

  it('comes from a store only as it was stored', () => {
    const photo = { id: 'a'.repeat(40), dataUrl: urlOf(pngHeader(9, 9)), updatedAt: 5 }
    expect(normalizeAvatarRecord({ ...photo, key: 'x', owner: 'y' })).toEqual(photo)
    expect(normalizeAvatarRecord({ id: '', dataUrl: null, updatedAt: 5 })).toEqual({
      id: '',
      dataUrl: null,
      updatedAt: 5,
    })
    for (const broken of [{ id: 'A'.repeat(40) }, { updatedAt: 0.5 }, { updatedAt: -1 }, { dataUrl: null }, { id: '' }])
      expect(normalizeAvatarRecord({ ...photo, ...broken }), JSON.stringify(broken)).toBeUndefined()
  })
})

it.each([
  [4000, 3000, { zoom: 2, x: 1, y: -1 }, { size: 1500, sx: 2500, sy: 0 }],
  [800, 800, { zoom: 0, x: -5 }, { size: 800, sx: 0, sy: 0 }],
  [800, 400, { zoom: 7, x: NaN, y: -5 }, { size: 100, sx: 350, sy: 0 }],
])('crops %s × %s by %o', (width, height, crop, square) => expect(cropSquare(width, height, crop)).toEqual(square))

it.each([
  ['an empty file', '', 'image/png'],
  ['a drawing', '<svg/>', 'image/svg+xml'],
  ['a large one', ' '.repeat(5 * 1024 * 1024 + 1), 'image/png'],
])('refuses %s as a photo', (_name, content, type) =>
  expect(loadPhotoFile(new File([content], 'x', { type }))).rejects.toThrow(
    'Выберите PNG, JPEG, WebP или GIF до 5 МБ.',
  ),
)

it('gives an address the tone that every device gives it', () => {
  // The sum runs over 32 bits: without them a long address would get another one.
  expect(['', 'a', 'anna@kavinta.test', 'очень-длинный-адрес@kavinta.test'].map(avatarToneIndex)).toEqual([0, 1, 2, 2])
})
