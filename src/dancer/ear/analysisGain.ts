const LOWEST = 0.22
const HIGHEST = 12
const SILENCE = 0.00045
const LOUD = 0.16
const LOUD_PEAK = 0.62
const QUIET = 0.02

const positive = (value: number, otherwise: number) => (Number.isFinite(value) && value > 0 ? value : otherwise)

/**
 * Follows the music's loudness, so that quiet songs move the dancers as well as loud ones.
 * @param level, peak of what the present gain lets through
 * @param elapsed in ms
 */
export function nextAnalysisGain(gainNow: number, levelNow: number, peakNow: number, elapsed: number): number {
  const gain = positive(gainNow, 1)
  const level = positive(levelNow, 0)
  const peak = positive(peakNow, 0)
  let target = gain
  let settling = 1
  if (level / gain < SILENCE && level < SILENCE) {
    target = 1
    settling = 700
  } else if (peak >= LOUD_PEAK || level >= LOUD) {
    target = Math.max(LOWEST, gain / Math.max(level / LOUD, peak / LOUD_PEAK, 1))
    settling = 140
  } else if (level < QUIET) {
    target = Math.min(HIGHEST, gain * Math.min(QUIET / Math.max(level, 1e-6), 1.8))
    settling = 420
  }
  const step = Math.min(80, positive(elapsed, 0))
  const next = gain + (target - gain) * (1 - Math.exp(-step / settling))
  return Math.min(HIGHEST, Math.max(LOWEST, next))
}
