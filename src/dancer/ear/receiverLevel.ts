/*
 * Makes frames that know only a level from the statistics of a receiver. The returned function
 * answers at once from the last sample, and at most every 100 ms it asks for new statistics, whose
 * promise renews that sample later. The level is the one the statistics name or else follows from
 * the energy gained between two samples. It holds until 320 ms pass without new sound.
 */
import { inboundAudioLevel, kindOf, numberIn, ofType, type Stat, textIn } from '@/calls/stats/readStats'
import type { DanceAudioFrame } from '@/dancer/ear/danceFrame'
import { clampUnit } from '@/dancer/moves/easing'

const ASK_EVERY_MS = 100
/**
 * Longer than three questions apart, so a late or failed answer doesn't silence the dance at once.
 */
const STALE_AFTER_MS = 320
/** A rise is told in the frames right after it, not until the next sample. */
const RISE_LASTS_MS = 32
const SILENT = { bass: 0, mid: 0, treble: 0, vocal: 0 }

interface EnergySample {
  id: string | undefined
  duration: number
  total: number
}

function inboundAudioEnergy(stats: readonly Stat[]): EnergySample | undefined {
  for (const stat of ofType(stats, 'inbound-rtp')) {
    const duration = numberIn(stat, 'totalSamplesDuration') ?? 0
    // A missing total becomes -1 and is refused, while a real 0 is a valid start.
    const total = numberIn(stat, 'totalAudioEnergy') ?? -1
    if (kindOf(stat) === 'audio' && duration > 0 && total >= 0) return { id: textIn(stat, 'id'), duration, total }
  }
  return undefined
}

function energyLevel(sample: EnergySample, before: EnergySample | undefined): number | null {
  // Totals of different streams can't be subtracted from each other.
  if (!before || before.id !== sample.id) return null
  // Also keeps the division below from a zero and the root from a negative number.
  if (sample.duration <= before.duration || sample.total < before.total) return null
  return Math.sqrt((sample.total - before.total) / (sample.duration - before.duration))
}

/** Some browsers let the audio graph hear nothing of a received stream; its statistics still tell how loud it is. */
export function statsLevelReader(
  receiver: RTCRtpReceiver,
  sourceRevision: number,
): (now: number) => DanceAudioFrame | null {
  let isAsking = false
  let askedAt = -Infinity
  let sampledAt: number | undefined
  let last: EnergySample | undefined
  let level = 0
  let flux = 0

  const take = (stats: readonly Stat[], at: number) => {
    const sample = inboundAudioEnergy(stats)
    const before = last
    last = sample
    // Leaves `sampledAt` as it is, so a stream that stands still grows stale.
    if (sample && before && sample.id === before.id && sample.duration === before.duration) return // no new sound
    const heard = inboundAudioLevel(stats) ?? (sample ? energyLevel(sample, before) : null)
    if (heard === null) return
    const next = clampUnit(heard)
    // Only a rise is a beginning; the first level after a pause has nothing to rise from.
    flux = sampledAt === undefined ? 0 : Math.max(0, next - level)
    level = next
    sampledAt = at
  }

  return (now) => {
    const { track } = receiver
    if (track.muted || !track.enabled || track.readyState !== 'live') {
      // Forgets the last sample too, so that the first level afterwards isn't averaged over the
      // pause.
      sampledAt = last = undefined
      return null
    }
    if (!isAsking && now - askedAt >= ASK_EVERY_MS) {
      // One question at a time: a slow answer can't be overtaken by a later one.
      isAsking = true
      askedAt = now
      receiver
        .getStats()
        .then((report) => take([...(report as unknown as Map<string, Stat>).values()], now))
        .catch(() => {}) // the next one may come
        .finally(() => (isAsking = false))
    }
    if (sampledAt === undefined || now - sampledAt > STALE_AFTER_MS) return null
    return {
      sourceRevision,
      levelOnly: true,
      level,
      flux: now - sampledAt < RISE_LASTS_MS ? flux : 0,
      character: SILENT,
    }
  }
}
