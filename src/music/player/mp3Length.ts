/** In kbit/s, by the number in a frame's head. */
const RATES_1 = [0, 32, 40, 48, 56, 64, 80, 96, 112, 128, 160, 192, 224, 256, 320]
const RATES_2 = [0, 8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160]
const SAMPLES_A_SECOND = [44_100, 48_000, 32_000]
/** What stands before the sound, as a cover. */
const FURTHEST_START = 10_000_000

/** The MP3 frame that begins there. */
function frameAt(bytes: Uint8Array, at: number): { size: number; ms: number } | null {
  if (bytes[at] !== 0xff) return null
  const kind = bytes[at + 1] ?? 0
  if ((kind & 0xe6) !== 0xe2) return null // another layer, or no frame
  const rates = bytes[at + 2] ?? 0
  const version = (kind >> 3) & 3
  const kbits = (version === 3 ? RATES_1 : RATES_2)[rates >> 4]
  const fullRate = SAMPLES_A_SECOND[(rates >> 2) & 3]
  if (version === 1 || !kbits || !fullRate) return null
  const rate = fullRate / { 0: 4, 2: 2, 3: 1 }[version as 0 | 2 | 3]
  const samples = version === 3 ? 1152 : 576
  return { size: Math.floor((samples * 125 * kbits) / rate) + ((rates >> 1) & 1), ms: (samples * 1000) / rate }
}

/**
 * How long an MP3 sounds, by all of its frames; 0 for anything else. Its head may be that of a first piece, to which
 * others were joined, each with a tag and a cover of its own.
 */
export function mp3LengthMs(bytes: Uint8Array): number {
  let length = 0
  for (let at = 0; at < bytes.length;) {
    const frame = frameAt(bytes, at)
    // Two bytes alone look like a frame now and then, also in pictures.
    const isFrame = frame && (at + frame.size >= bytes.length || frameAt(bytes, at + frame.size))
    if (isFrame) length += frame.ms
    else if (length === 0 && at > FURTHEST_START) return 0
    at += isFrame ? frame.size : 1
  }
  return length
}
