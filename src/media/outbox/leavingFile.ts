import { canReadCanvas } from '@/look/canvas/canReadCanvas'
import type { WaitingFile } from '@/media/outbox/keptFiles'
import { withoutCameraNotes } from '@/media/transport/withoutCameraNotes'
import type { LeavingFile } from '@/xmpp/sending/sendFile'

type PickedFile = Pick<WaitingFile, 'file' | 'name' | 'mime' | 'mediaKind' | 'asPicked'>
type OutgoingFile = Pick<WaitingFile, 'name' | 'mime'> & { file: LeavingFile }

const MAX_IMAGE_SIDE = 1600
/** A long screenshot or a receipt is narrow, and has to be read: its short side keeps this much. */
const READABLE_SIDE = 720
const IMAGE_JPEG_QUALITY = 0.82

/** Moving pictures would stand still, and drawings stay sharp only as they are. */
const isCompressible = (mime: string): boolean =>
  mime.startsWith('image/') && mime !== 'image/gif' && mime !== 'image/svg+xml'

async function encodeSmaller(file: Blob): Promise<Blob | null> {
  const bitmap = await createImageBitmap(file)
  try {
    const { width, height } = bitmap
    if (!width || !height) return null
    const scale = Math.min(
      1,
      Math.max(MAX_IMAGE_SIDE / Math.max(width, height), READABLE_SIDE / Math.min(width, height)),
    )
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
 * A file as it leaves the device, whichever way it goes: through the server or directly. It doesn't tell where it was
 * made, unless the user sends it as it is. A picture becomes a JPEG of a sensible size, where that saves anything.
 */
export async function leavingFile({ file, name, mime, mediaKind, asPicked }: PickedFile): Promise<OutgoingFile> {
  if (asPicked) return { file: file as LeavingFile, name, mime }
  const isPicture = !mediaKind && isCompressible(mime) && canReadCanvas()
  const smaller = isPicture ? await encodeSmaller(file).catch(() => null) : null
  if (smaller?.type !== 'image/jpeg' || smaller.size >= file.size)
    return { file: (await withoutCameraNotes(file)) as LeavingFile, name, mime }
  return { file: smaller as LeavingFile, name: `${name.replace(/\.[a-z0-9]+$/i, '')}.jpg`, mime: 'image/jpeg' }
}
