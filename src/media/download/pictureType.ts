import { MAX_PICTURE_PIXELS } from '@/core/incomingBounds'
import { largestFrame } from '@/media/download/largestFrame'

/** Width and height stand right behind the short head; a picture that is stored downwards has a negative height. */
function readBitmap(bytes: Uint8Array): { width: number; height: number; type: string } | undefined {
  if (bytes.length < 26 || bytes[0] !== 0x42 || bytes[1] !== 0x4d) return undefined
  const head = new DataView(bytes.buffer, bytes.byteOffset)
  return { width: Math.abs(head.getInt32(18, true)), height: Math.abs(head.getInt32(22, true)), type: 'bmp' }
}

/**
 * The type of a picture that can be drawn, told by its bytes alone: its name and type are the sender's words. None for
 * all else, as a vector picture, which may take the page for ever, and for one with too many pixels.
 */
export async function pictureType(bytes: Uint8Array): Promise<string | undefined> {
  try {
    const picture = readBitmap(bytes) ?? (await import('image-dimensions')).imageDimensionsFromData(bytes)
    if (!picture || picture.type === 'heic') return undefined
    const pixels = Math.max(picture.width * picture.height, largestFrame(bytes, picture.type))
    return pixels > 0 && pixels <= MAX_PICTURE_PIXELS ? `image/${picture.type}` : undefined
  } catch {
    return undefined // damaged
  }
}
