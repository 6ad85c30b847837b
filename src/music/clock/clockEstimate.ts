import type { MusicClock } from '@/cabins/musicRoomSnapshot'

/** One question to the host about its time. t1 and t4 are ours, t2 and t3 the host's, all in ms. */
export interface ClockSample {
  /** Our question left. */
  t1: number
  /** It arrived. */
  t2: number
  /** The answer left. */
  t3: number
  /** It arrived. */
  t4: number
}

const SAMPLE_LIFE_MS = 600_000
const SAMPLE_LIMIT = 24
const MAX_ROUND_TRIP_MS = 30_000
/** Round trips this close count as equal. */
const ROUND_TRIP_TIE_MS = 5
/** The host guesses when its answer leaves, and may be this far off. */
const GUESS_MS = 5

const offsetOf = ({ t1, t2, t3, t4 }: ClockSample) => (t2 - t1 + (t3 - t4)) / 2
const roundTripOf = ({ t1, t2, t3, t4 }: ClockSample) => t4 - t1 - (t3 - t2)

/** The true offset lies within half a round trip of each sample: without a common range one of the clocks was set. */
const canBothHold = (one: ClockSample, other: ClockSample) =>
  Math.abs(offsetOf(one) - offsetOf(other)) <= (roundTripOf(one) + roundTripOf(other)) / 2 + GUESS_MS

export function addClockSample(
  samples: readonly ClockSample[],
  sample: ClockSample,
  now = sample.t4,
): readonly ClockSample[] {
  const young = samples.filter(({ t4 }) => now - t4 <= SAMPLE_LIFE_MS)
  const roundTrip = roundTripOf(sample)
  if (!(roundTrip >= 0 && roundTrip <= MAX_ROUND_TRIP_MS)) return young
  const lastWrong = young.findLastIndex((other) => !canBothHold(sample, other))
  return [...young.slice(lastWrong + 1), sample].slice(-SAMPLE_LIMIT)
}

/** By the fastest exchange: the least can have gone wrong there. */
export function bestClockSample(samples: readonly ClockSample[]): MusicClock | null {
  let best = samples[0]
  if (!best) return null
  for (const sample of samples) {
    const longer = roundTripOf(sample) - roundTripOf(best)
    if (longer < -ROUND_TRIP_TIE_MS || (longer <= ROUND_TRIP_TIE_MS && sample.t4 > best.t4)) best = sample
  }
  return { offsetMs: offsetOf(best), rttMs: roundTripOf(best), samples: samples.length, at: best.t4 }
}
