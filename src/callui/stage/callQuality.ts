import type { RtcStatsSummary } from '@/calls/stats/statsSummary'
import type { CallQuality } from '@/callui/stage/callScene'

const POOR_RTT_MS = 450
const POOR_JITTER_MS = 60
const POOR_LOSS_RATIO = 0.05
/** How many samples in a row change the judgement, and how long a poor one stands at least. */
const POOR_AFTER_SAMPLES = 2
const GOOD_AFTER_SAMPLES = 3
const POOR_HOLD_MS = 5000

export type QualitySample = Pick<RtcStatsSummary, 'rttMs' | 'audioJitterMs' | 'audioPacketsLost' | 'audioPacketsRecv'>

/** Counters may begin anew with another stream. */
const since = (before = 0, now = 0) => Math.max(0, now - before)

export function classifyCallSample(previous: QualitySample | undefined, sample: QualitySample): CallQuality {
  if ((sample.rttMs ?? 0) > POOR_RTT_MS || (sample.audioJitterMs ?? 0) > POOR_JITTER_MS) return 'poor'
  if (!previous) return 'good'
  const lost = since(previous.audioPacketsLost, sample.audioPacketsLost)
  const received = since(previous.audioPacketsRecv, sample.audioPacketsRecv)
  return lost > 0 && lost / (lost + received) > POOR_LOSS_RATIO ? 'poor' : 'good'
}

/** One bad sample changes nothing yet. */
interface CallQualityState {
  quality: CallQuality
  poorRun: number
  goodRun: number
  poorSince: number
}
export const FIRST_QUALITY: CallQualityState = { quality: 'good', poorRun: 0, goodRun: 0, poorSince: 0 }

export function stepCallQuality(state: CallQualityState, verdict: CallQuality, now: number): CallQualityState {
  const poorRun = verdict === 'poor' ? state.poorRun + 1 : 0
  const goodRun = verdict === 'good' ? state.goodRun + 1 : 0
  const next = { ...state, poorRun, goodRun }
  if (state.quality === 'good')
    return poorRun >= POOR_AFTER_SAMPLES ? { ...next, quality: 'poor', poorSince: now } : next
  const recovered = goodRun >= GOOD_AFTER_SAMPLES && now - state.poorSince >= POOR_HOLD_MS
  return recovered ? { ...next, quality: 'good' } : next
}
