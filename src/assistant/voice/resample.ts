export const VOICE_SAMPLE_RATE = 16_000
/** 200 ms. */
export const VOICE_CHUNK_SAMPLES = 3200

/** A share that misses 1 by less comes from rounding. */
const ROUNDING = 1e-10

/** Brings sound to 16,000 samples a second: each is the mean of what it covers, by how much of it. */
export function voiceResampler(sampleRate: number, take: (sample: number) => void): (samples: Float32Array) => void {
  if (sampleRate === VOICE_SAMPLE_RATE)
    return (samples) => {
      for (let at = 0; at < samples.length; at++) take(samples[at]!)
    }
  const share = VOICE_SAMPLE_RATE / sampleRate
  let filled = 0
  let sum = 0
  return (samples) => {
    for (let at = 0; at < samples.length; at++) {
      let left = share
      while (left > ROUNDING) {
        const part = Math.min(left, 1 - filled)
        sum += samples[at]! * part
        filled += part
        left -= part
        if (filled < 1 - ROUNDING) continue
        take(sum)
        filled = sum = 0
      }
    }
  }
}

/** Cuts samples into chunks. While two of them wait for the main thread, further ones are dropped: it never falls behind. */
export function chunkCutter(post: (chunk: Float32Array<ArrayBuffer>) => void) {
  let chunk = new Float32Array(VOICE_CHUNK_SAMPLES)
  let filled = 0
  let pending = 0
  return {
    take: (sample: number): void => {
      chunk[filled++] = sample
      if (filled < VOICE_CHUNK_SAMPLES) return
      filled = 0
      if (pending >= 2) return
      pending++
      post(chunk)
      chunk = new Float32Array(VOICE_CHUNK_SAMPLES)
    },
    received: (): void => {
      pending = Math.max(0, pending - 1)
    },
  }
}
