const FROM_HZ = 145
const TO_HZ = 1500
/** Nothing louder: there is no note. */
const SILENT_DB = -84
/** Peaks that far below the loudest one are noise beside it. */
const DEPTH_DB = 24

/**
 * How much each of the twelve pitch classes sounds, C first, together 1. Undefined where no note stands out.
 * @param spectrum in decibels
 * @param binWidth in Hz
 */
export function readChroma(spectrum: Float32Array, binWidth: number): number[] | undefined {
  const first = Math.max(1, Math.ceil(FROM_HZ / binWidth))
  const end = Math.min(spectrum.length - 1, Math.floor(TO_HZ / binWidth))
  let loudest = -Infinity
  for (let bin = first; bin < end; bin++) loudest = Math.max(loudest, spectrum[bin]!)
  if (!(loudest >= SILENT_DB)) return undefined

  const chroma = Array.from({ length: 12 }, () => 0)
  let total = 0
  for (let bin = first; bin < end; bin++) {
    const here = spectrum[bin]!
    const below = spectrum[bin - 1]!
    const above = spectrum[bin + 1]!
    const isPeak = here >= loudest - DEPTH_DB && here > below && here > above && Number.isFinite(below + above)
    if (!isPeak) continue
    const hz = (bin + (below - above) / (2 * (below - 2 * here + above))) * binWidth // the top of a parabola
    const pitch = 69 + 12 * Math.log2(hz / 440)
    const note = Math.round(pitch)
    const inTune = 1 - 2 * Math.abs(pitch - note)
    const weight = (10 ** ((here - loudest) / 20) * inTune) / Math.sqrt(hz / FROM_HZ)
    chroma[note % 12]! += weight
    total += weight
  }
  return total > 0 ? chroma.map((weight) => weight / total) : undefined
}
