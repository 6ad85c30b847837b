const sumOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0)

/** Without its mean, and of length 1: the sum of products of two such profiles tells how alike they are. */
function normalizeProfile(values: readonly number[]): number[] {
  const mean = sumOf(values) / values.length
  const centred = values.map((value) => value - mean)
  const length = Math.hypot(...centred)
  return centred.map((value) => (length > 0 ? value / length : 0))
}

/** How well each pitch class fits into a key, its tonic first: Krumhansl and Kessler asked listeners. */
const MAJOR = normalizeProfile([6.35, 2.23, 3.48, 2.33, 4.38, 4.09, 2.52, 5.19, 2.39, 3.66, 2.29, 2.88])
const MINOR = normalizeProfile([6.33, 2.68, 3.52, 5.38, 2.6, 3.53, 2.54, 4.75, 3.98, 2.69, 3.34, 3.17])

const FITS = 0.69
const MINOR_LEADS_BY = 0.09

/** Both normalised; over all twelve tonics. */
function bestKeyCorrelation(profile: readonly number[], key: readonly number[]): number {
  let best = -1
  for (let tonic = 0; tonic < 12; tonic++)
    best = Math.max(best, sumOf(key.map((value, step) => value * profile[(tonic + step) % 12]!)))
  return best
}

interface KeyEstimate {
  /** The notes belong to some key. */
  harmonic: boolean
  minor: boolean
}

export function detectKey(chroma: readonly number[]): KeyEstimate {
  const sum = sumOf(chroma)
  const notes = chroma.filter((weight) => weight >= 0.08 * sum).length
  if (!(sum >= 0.15) || notes < 3 || Math.max(...chroma) > 0.6 * sum) return { harmonic: false, minor: false }
  const profile = normalizeProfile(chroma)
  const minorFit = bestKeyCorrelation(profile, MINOR)
  const majorFit = bestKeyCorrelation(profile, MAJOR)
  return {
    harmonic: Math.max(minorFit, majorFit) >= FITS,
    minor: minorFit >= FITS && minorFit - majorFit >= MINOR_LEADS_BY,
  }
}
