import { loadPart } from '@/core/partMissing'

const MAX_FILE_BYTES = 16 * 1024 * 1024
const MAX_PIXELS = 48_000_000
const MAX_SIDE = 1600
const TYPES = /^(image\/(png|jpe?g|webp|gif|bmp|heic|heif|avif))?$/i
const MAX_CODE = 1536

/** Whether an image file may be opened at all. */
export const isQrFile = ({ size, type }: Pick<File, 'size' | 'type'>): boolean =>
  size > 0 && size <= MAX_FILE_BYTES && TYPES.test(type)

/** How large the picture is read; none for one that is too large to look at. */
export function qrScanSize(width: number, height: number): { width: number; height: number } | undefined {
  if (width <= 0 || height <= 0 || width * height > MAX_PIXELS) return undefined
  const scale = Math.min(1, MAX_SIDE / Math.max(width, height))
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) }
}

/** Only what our own codes look like; a stranger's QR code may hold anything. */
export const isQrLinkCode = (text: string): boolean => text.length <= MAX_CODE && /^tre-link-1\.[\w-]+$/.test(text)

/** The pairing code in a picture; none when there is none, or nobody waits for it any more. Rejects for no picture. */
export async function decodeLinkQrImage(file: File, isWanted: () => boolean): Promise<string | undefined> {
  if (!isQrFile(file)) return undefined
  const { default: readCode } = await loadPart(import('jsqr'))
  if (!isWanted()) return undefined
  const bitmap = await createImageBitmap(file)
  const canvas = document.createElement('canvas')
  try {
    const size = isWanted() ? qrScanSize(bitmap.width, bitmap.height) : undefined
    if (!size) return undefined
    Object.assign(canvas, size)
    const context = canvas.getContext('2d', { willReadFrequently: true })!
    context.drawImage(bitmap, 0, 0, size.width, size.height)
    const { data } = context.getImageData(0, 0, size.width, size.height)
    const text = readCode(data, size.width, size.height)?.data
    return text && isQrLinkCode(text) ? text : undefined
  } finally {
    bitmap.close()
    canvas.width = canvas.height = 0
  }
}
