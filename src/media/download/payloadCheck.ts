import { toBinaryString } from '@/core/bytes'

const PAGE_NAME = /\.(html?|xml)$/i
/** A vector picture may name its type like a page. */
const PAGE_START = /^(<!doctype(?! svg)|<html)/

/** Whether the bytes can be the file that was asked for: a server may answer with nothing, or with a page of its own. */
export function isPlausiblePayload(bytes: Uint8Array, fileName: string, mime: string): boolean {
  if (bytes.length === 0) return false
  const start = toBinaryString(bytes.subarray(0, 32))
  if (bytes.length < 12) return true
  const isPage = /html|xml/.test(mime) || PAGE_NAME.test(fileName)
  return isPage || !PAGE_START.test(start.toLowerCase().trim())
}
