import type { Bytes } from '@/core/bytes'

/** As much of a PNG as an avatar's check reads, filled up with zeros. */
export function pngHeader(width: number, height: number, length = 64): Bytes {
  const bytes = new Uint8Array(Math.max(24, length))
  bytes.set([137, 80, 78, 71, 13, 10, 26, 10, 0, 0, 0, 13, 73, 72, 68, 82])
  const header = new DataView(bytes.buffer)
  header.setUint32(16, width)
  header.setUint32(20, height)
  return bytes.slice(0, length)
}
