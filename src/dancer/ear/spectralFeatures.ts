/*
 * Reduces one reading of the analyser to a handful of measures, in a single pass over the bins
 * between 30 and 8500 Hz. Tables built once on loading turn a byte into its amplitude and the
 * logarithms needed, so the loop computes no powers. The loop only gathers sums; the ratios are
 * formed after it, and the rolloff search relies on the running sums left in `cumulative`. Nothing
 * is remembered between calls: the caller hands in the earlier bytes and the room for sums.
 */
import type { DanceAudioFrame } from '@/dancer/ear/danceFrame'
import { clampUnit } from '@/dancer/moves/easing'

type SpectralFeatures = Pick<DanceAudioFrame, 'flux' | 'onsets' | 'character' | 'spectralEntropy'>

/** The analyser spreads its bytes over that many decibels. */
const BYTE_SCALE_DB = 70
const QUIETEST = 10 ** (-BYTE_SCALE_DB / 20)
/** Keeps the logarithm of silence finite. */
const EPSILON = QUIETEST / 100

/**
 * Byte 255 gives amplitude 1 and byte 1 about 0.00033. Byte 0 counts as true silence, so empty
 * bins add nothing to the sums.
 */
const table = (value: (amplitude: number) => number) =>
  Float64Array.from({ length: 256 }, (_, byte) => value(byte > 0 ? 10 ** ((BYTE_SCALE_DB * (byte / 255 - 1)) / 20) : 0))
const AMPLITUDE = table((a) => a)
/**
 * At 0 the product would be NaN and spoil the whole sum; its limit, 0, stands in.
 */
const A_LN_A = table((a) => (a > 0 ? a * Math.log(a) : 0))
const LN_A = table((a) => Math.log(a + EPSILON))

const FROM_HZ = 30
const TO_HZ = 8500
const BASS_BELOW_HZ = 225
const MID_BELOW_HZ = 2450
const SUB_BASS_BELOW_HZ = 85
/** The crest of a sine: no attack at all. */
const CALM_CREST = Math.SQRT2
const SHARPEST_CREST = 5

/** The first place from `from` on at which the growing sum reaches the target. */
function findRolloffBin(cumulative: Float32Array, from: number, to: number, target: number): number {
  // A binary search, which works because sums of squares cannot fall. If no place reaches the
  // target, the last one is returned.
  let low = from
  let high = to - 1
  while (low < high) {
    const middle = (low + high) >> 1
    if (cumulative[middle]! >= target) high = middle
    else low = middle + 1
  }
  return low
}

/**
 * What one spectrum tells about the music: what begins just now, how the ranges are balanced, how it sounds.
 * @param spectrum bytes of the analyser
 * @param previous those of the reading before; without them nothing begins
 * @param cumulative room for sums, as long as the spectrum
 * @param binWidth in Hz
 */
export function readSpectralFeatures(
  spectrum: Uint8Array,
  previous: Uint8Array | null,
  cumulative: Float32Array,
  binWidth: number,
  level: number,
  peak: number,
): SpectralFeatures {
  const first = Math.max(1, Math.ceil(FROM_HZ / binWidth))
  const end = Math.min(spectrum.length, Math.ceil(TO_HZ / binWidth))
  const rises = [0, 0, 0]
  const counts = [0, 0, 0]
  const bands = [0, 0, 0]
  let [fluxSum, fluxWeight, aLnA, subBass, voice, lowVoice, highVoice] = [0, 0, 0, 0, 0, 0, 0]
  let [flatSum, flatLog, flatCount, centroidSum, centroidWeight, power] = [0, 0, 0, 0, 0, 0]

  for (let bin = first; bin < end; bin++) {
    const hz = bin * binWidth
    const byte = spectrum[bin]!
    const a = AMPLITUDE[byte]!
    const band = hz < BASS_BELOW_HZ ? 0 : hz < MID_BELOW_HZ ? 1 : 2
    aLnA += A_LN_A[byte]!
    if (previous) {
      const rise = Math.max(0, byte - previous[bin]!)
      rises[band]! += rise
      counts[band]!++
      if (hz < 3600) {
        const weight = hz < 250 ? 3 : 1
        fluxSum += rise * weight
        fluxWeight += weight
      }
    }
    bands[band]! += a
    // A bin across the border counts in part: with bins of 20 Hz, the one at 80 Hz spans 70 to 90
    // and counts 0.75.
    if (band === 0) subBass += a * clampUnit((SUB_BASS_BELOW_HZ - hz) / binWidth + 0.5)
    if (hz >= 225 && hz < 1750) voice += a
    if (hz >= 300 && hz < 950) lowVoice += a
    else if (hz >= 950 && hz < 2400) highVoice += a
    if (hz >= 300 && hz < 6000) {
      flatSum += a
      flatLog += LN_A[byte]!
      flatCount++
    }
    if (hz >= 60) {
      centroidWeight += a
      centroidSum += hz * a
    }
    power += a * a
    cumulative[bin] = power
  }

  // A leap from 0 to 255 in every bin of a band gives 1. The fallback avoids 0 / 0 when nothing
  // was counted.
  const onset = (band: number) => rises[band]! / (255 * (counts[band] || 1))
  const onsets = { bass: onset(0), mid: onset(1), treble: onset(2) }
  const flux = fluxWeight > 0 ? (0.68 * fluxSum) / (255 * fluxWeight) + 0.32 * onsets.bass : 0
  const [bass, mid, treble] = bands as [number, number, number]
  const total = bass + mid + treble
  const share = (sum: number) => sum / (total || 1)
  // Geometric mean over arithmetic mean: near 1 for noise, near 0 for a lone tone. The strict
  // comparison also turns away a count of 0.
  const flatness =
    flatSum > QUIETEST * flatCount ? clampUnit(Math.exp(flatLog / flatCount) / (flatSum / flatCount + EPSILON)) : 0
  // Lower and upper voice range at 0.1 and 0.4 give 0.5; a range without sound gives 0.
  const voiceBalance = Math.sqrt(Math.min(lowVoice, highVoice) / (Math.max(lowVoice, highVoice) || 1))
  // Quiet music and sudden attacks speak against a voice: level 0.02 and flux 0.05 give 0.5 * 0.7
  // = 0.35.
  const voiceGate = Math.min(1, level / 0.04) * Math.max(0.35, 1 - 6 * flux)
  const bins = end - first
  return {
    flux,
    onsets,
    character: {
      bass: share(bass),
      mid: share(mid),
      treble: share(treble),
      vocal: Math.min(1, 1.55 * share(voice)) * voiceGate,
      subBass: share(subBass),
      midBass: share(bass - subBass),
      spectralFlatness: flatness,
      spectralCentroid: centroidWeight > 0 ? centroidSum / (centroidWeight * TO_HZ) : 0,
      spectralRolloff:
        power > 0 ? clampUnit((findRolloffBin(cumulative, first, end, 0.85 * power) * binWidth) / TO_HZ) : 0,
      transientCrest: level > 0 ? clampUnit((peak / level - CALM_CREST) / (SHARPEST_CREST - CALM_CREST)) : 0,
      vocalPresence:
        Math.min(1, 1.55 * share(lowVoice + highVoice)) *
        (0.62 + 0.38 * voiceBalance) *
        (1 - 0.8 * Math.sqrt(flatness)) *
        voiceGate,
    },
    ...(total > 0 && bins > 1 && { spectralEntropy: clampUnit((Math.log(total) - aLnA / total) / Math.log(bins)) }),
  }
}
