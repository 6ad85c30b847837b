import type { Options } from 'qrcode'
import { loadPart } from '@/core/partMissing'
import { canReadCanvas } from '@/look/canvas/canReadCanvas'

/** The text as a QR code, for the `src` of an image. */
export async function qrPicture(text: string, options: Options): Promise<string> {
  const { toDataURL, toString } = await loadPart(import('qrcode'))
  // People save the code as a file for another device, which reads no drawings.
  if (canReadCanvas()) return toDataURL(text, options)
  return `data:image/svg+xml,${encodeURIComponent(await toString(text, { ...options, type: 'svg' }))}`
}
