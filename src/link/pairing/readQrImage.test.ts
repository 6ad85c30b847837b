import { expect, it } from 'vitest'
import { isQrFile, isQrLinkCode, qrScanSize } from '@/link/pairing/readQrImage'

it.each([
  [6000, 8000, { width: 1200, height: 1600 }],
  [640, 480, { width: 640, height: 480 }],
  [9000, 2, { width: 1600, height: 1 }],
  [8000, 6001, undefined],
  [0, 10, undefined],
])('a picture of %i × %i is read as %j', (width, height, size) => {
  expect(qrScanSize(width, height)).toEqual(size)
})

it('opens pictures of a bearable size only, and takes nothing but our codes', () => {
  const files = [
    { size: 1, type: '' },
    { size: 1, type: 'image/JPG' },
    { size: 0, type: '' },
    { size: 16 * 1024 * 1024 + 1, type: 'image/png' },
    { size: 1, type: 'image/svg+xml' },
  ]
  expect(files.map(isQrFile)).toEqual([true, true, false, false, false])
  const codes = ['tre-link-1.aZ0_-', 'tre-link-1.', 'https://kavinta.test/', `tre-link-1.${'a'.repeat(1536)}`]
  expect(codes.map(isQrLinkCode)).toEqual([true, false, false, false])
})
