const FRAME_BYTES = 4
/** Looking at each sixteenth frame finds any sound that lasts. */
const LOOKED_AT_BYTES = 16 * FRAME_BYTES
const AUDIBLE = 128

const bytesOf = (pcm: unknown): Uint8Array | null => {
  if (ArrayBuffer.isView(pcm)) return new Uint8Array(pcm.buffer, pcm.byteOffset, pcm.byteLength)
  return pcm instanceof ArrayBuffer ? new Uint8Array(pcm) : null
}

/** The frames of a piece of sound as a shell hands it over; null for whatever isn't made of whole ones. */
export function framesOf(pcm: unknown): Uint8Array | null {
  const bytes = bytesOf(pcm)
  return bytes && bytes.byteLength > 0 && bytes.byteLength % FRAME_BYTES === 0 ? bytes : null
}

export function isAudible(frames: Uint8Array): boolean {
  const samples = new DataView(frames.buffer, frames.byteOffset, frames.byteLength)
  for (let at = 0; at < frames.byteLength; at += LOOKED_AT_BYTES)
    if (Math.abs(samples.getInt16(at, true)) > AUDIBLE || Math.abs(samples.getInt16(at + 2, true)) > AUDIBLE)
      return true
  return false
}
