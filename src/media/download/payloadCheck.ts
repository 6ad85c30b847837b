import { toBinaryString } from '@/core/bytes'

const IMAGE_NAME = /\.(jpe?g|png|gif|webp|bmp)$/i
const PAGE_NAME = /\.(html?|xml)$/i
const PAGE_START = /^(<!doctype|<html)/
const IMAGE_START = /^(\xff\xd8\xff|\x89PNG|GIF|RIFF.{4}WE)/s

/** Whether the bytes can be the file that was asked for: a server may answer with nothing, or with a page of its own. */
export function isPlausiblePayload(bytes: Uint8Array, fileName: string, mime: string): boolean {
  if (bytes.length === 0) return false
  const start = toBinaryString(bytes.subarray(0, 32))
  const isImage = mime.startsWith('image/') || IMAGE_NAME.test(fileName)
  if (isImage) return bytes.length >= 12 && IMAGE_START.test(start)
  if (bytes.length < 12) return true
  const isPage = /html|xml/.test(mime) || PAGE_NAME.test(fileName)
  return isPage || !PAGE_START.test(start.toLowerCase().trim())
}
