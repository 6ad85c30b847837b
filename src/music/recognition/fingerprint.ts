/** What a song sounds like, small enough to keep: pairs of a hash and the frame where it stands, in this order. */
export interface RecognitionFingerprint {
  version: number
  durationSeconds: number
  values: number[]
}

export const RECOGNITION_SAMPLE_RATE = 11_025
export const RECOGNITION_FINGERPRINT_VERSION = 1
export const REFERENCE_SECONDS = 360

const FRAME = 1024
export const HOP = 512
const LOWEST_BIN = 5
const HIGHEST_BIN = 390
const SILENCE = 0.0005
/** A peak stands out of its frame, and a second one isn't much weaker than the first. */
const OVER_ENERGY = 3
const SECOND_SHARE = 0.08
const DISTANCES = [4, 9, 16]

const hann = Float64Array.from({ length: FRAME }, (_, n) => 0.5 - 0.5 * Math.cos((2 * Math.PI * n) / (FRAME - 1)))
const turns = Array.from({ length: FRAME / 2 }, (_, n) => {
  const angle = (-2 * Math.PI * n) / FRAME
  return [Math.cos(angle), Math.sin(angle)] as const
})
const bits = Math.log2(FRAME)
const reversed = Uint16Array.from({ length: FRAME }, (_, n) => {
  let turned = 0
  for (let bit = 0; bit < bits; bit++) if (n & (1 << bit)) turned |= 1 << (bits - 1 - bit)
  return turned
})

/** In place; the input stands in the order of `reversed`. */
function transform(re: Float64Array, im: Float64Array): void {
  for (let size = 2; size <= FRAME; size *= 2) {
    const half = size / 2
    const step = FRAME / size
    for (let start = 0; start < FRAME; start += size)
      for (let n = 0; n < half; n++) {
        const [cos, sin] = turns[n * step]!
        const [even, odd] = [start + n, start + n + half]
        const partRe = re[odd]! * cos - im[odd]! * sin
        const partIm = re[odd]! * sin + im[odd]! * cos
        re[odd] = re[even]! - partRe
        im[odd] = im[even]! - partIm
        re[even]! += partRe
        im[even]! += partIm
      }
  }
}

/** The one or two loudest tones of a frame, in halved bins; none in silence. */
function framePeaks(samples: Float32Array, start: number, re: Float64Array, im: Float64Array): number[] {
  let energy = 0
  im.fill(0)
  for (let n = 0; n < FRAME; n++) {
    const value = samples[start + n]! * hann[n]!
    energy += value * value
    re[reversed[n]!] = value
  }
  if (energy < SILENCE) return []
  transform(re, im)
  const power = (bin: number) => re[bin]! ** 2 + im[bin]! ** 2
  let [first, firstPower, second, secondPower] = [0, 0, 0, 0]
  let [before, here] = [power(LOWEST_BIN), power(LOWEST_BIN + 1)]
  for (let bin = LOWEST_BIN + 1; bin < HIGHEST_BIN; bin++) {
    const after = power(bin + 1)
    if (here > before && here >= after && here >= OVER_ENERGY * energy) {
      if (here > firstPower) [second, secondPower, first, firstPower] = [first, firstPower, bin, here]
      else if (here > secondPower) [second, secondPower] = [bin, here]
    }
    ;[before, here] = [here, after]
  }
  if (!first) return []
  const loudest = Math.round(first / 2)
  const next = Math.round(second / 2)
  return second && secondPower > SECOND_SHARE * firstPower && next !== loudest ? [loudest, next] : [loudest]
}

/** @param samples mono, at `RECOGNITION_SAMPLE_RATE` */
export function fingerprintOf(samples: Float32Array): RecognitionFingerprint {
  const length = Math.min(samples.length, REFERENCE_SECONDS * RECOGNITION_SAMPLE_RATE)
  const count = Math.max(0, Math.floor((length - FRAME) / HOP) + 1)
  const [re, im] = [new Float64Array(FRAME), new Float64Array(FRAME)]
  const peaks = Array.from({ length: count }, (_, frame) => framePeaks(samples, frame * HOP, re, im))
  const pairs: [number, number][] = []
  for (const [frame, anchors] of peaks.entries())
    for (const [place, distance] of DISTANCES.entries())
      for (const anchor of anchors)
        for (const target of peaks[frame + distance] ?? [])
          if (anchor !== target) pairs.push([place * 65_536 + anchor * 256 + target, frame])
  pairs.sort(([a, at], [b, bt]) => a - b || at - bt)
  return {
    version: RECOGNITION_FINGERPRINT_VERSION,
    durationSeconds: length / RECOGNITION_SAMPLE_RATE,
    values: pairs.flat(),
  }
}
