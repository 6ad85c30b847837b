import type { MediaKind } from '@/core/session/chatMessage'
import { canReadCanvas } from '@/look/canvas/canReadCanvas'
import { withoutCameraNotes } from '@/media/transport/withoutCameraNotes'

export interface OutgoingFile {
  file: Blob
  name: string
  mime: string
}

const MAX_IMAGE_SIDE = 1600
const IMAGE_JPEG_QUALITY = 0.82

/** Moving pictures would stand still, and drawings stay sharp only as they are. */
const isCompressible = (mime: string): boolean =>
  mime.startsWith('image/') && mime !== 'image/gif' && mime !== 'image/svg+xml'

async function encodeSmaller(file: Blob): Promise<Blob | null> {
  const bitmap = await createImageBitmap(file)
  try {
    const { width, height } = bitmap
    if (!width || !height) return null
    const scale = Math.min(1, MAX_IMAGE_SIDE / Math.max(width, height))
    const canvas = document.createElement('canvas')
    canvas.width = Math.max(1, Math.round(width * scale))
    canvas.height = Math.max(1, Math.round(height * scale))
    const context = canvas.getContext('2d')
    if (!context) return null
    context.fillStyle = '#fff' // JPEG knows no transparency: what shows through would turn black
    context.fillRect(0, 0, canvas.width, canvas.height)
    context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
    return await new Promise((resolve) => canvas.toBlob(resolve, 'image/jpeg', IMAGE_JPEG_QUALITY))
  } finally {
    bitmap.close()
  }
}

/**
 * A picture as a JPEG of a sensible size, where that saves anything; every other file as it is. Neither a photo nor a
 * film tells where it was taken.
 */
export async function compressImageForSend(picked: OutgoingFile): Promise<OutgoingFile> {
  const { file, name, mime } = picked
  const smaller = isCompressible(mime) && canReadCanvas() ? await encodeSmaller(file).catch(() => null) : null
  if (smaller?.type !== 'image/jpeg' || smaller.size >= file.size)
    return { file: await withoutCameraNotes(file), name, mime }
  return { file: smaller, name: `${name.replace(/\.[a-z0-9]+$/i, '')}.jpg`, mime: 'image/jpeg' }
}

/**
 * A file as it leaves the device, whichever way it goes: through the server or directly. What has a kind of its own goes
 * as it is.
 */
export const leavingFile = (picked: OutgoingFile & { mediaKind?: MediaKind }): Promise<OutgoingFile> =>
  picked.mediaKind ? Promise.resolve(picked) : compressImageForSend(picked)
