import type { PartnerPhraseInfo } from '@/dancer/danceMoment'
import type { DanceStyle } from '@/music/tags/danceStyle'

const PARTNER_CYCLE_BEATS = 96
const PARTNER_START_BEATS = { 3: 36, 4: 32 }
const PARTNER_BARS = 4

interface PartnerMoment {
  beat: number
  /** Which beat of the bar it is. */
  measureBeat: number
  style: DanceStyle
  meter: 3 | 4
  /** Whether neighbours may pair up at all; false also ends a phrase. */
  enabled: boolean
  /** Whether this is a good moment to begin. */
  ready: boolean
}

/** Now and then neighbours dance four bars together, from the beginning of a bar on. */
export class PartnerPhrase {
  #phrase: Omit<PartnerPhraseInfo, 'phase'> | undefined
  #lastCycle = -1

  update({ beat, measureBeat, style, meter, enabled, ready }: PartnerMoment): PartnerPhraseInfo | undefined {
    if (!enabled) {
      this.#phrase = undefined
      return undefined
    }
    if (this.#phrase) {
      const phase = beat - this.#phrase.start
      if (phase >= 0 && phase < PARTNER_BARS * this.#phrase.meter) return { ...this.#phrase, phase }
      this.#phrase = undefined
    }
    const start = Math.floor(beat)
    const cycle = Math.floor(beat / PARTNER_CYCLE_BEATS)
    const intoWindow = start - PARTNER_CYCLE_BEATS * cycle - PARTNER_START_BEATS[meter]
    const isDue = measureBeat === 0 && intoWindow >= 0 && intoWindow < meter
    if (!ready || cycle === this.#lastCycle || !isDue) return undefined
    this.#lastCycle = cycle
    this.#phrase = { start, style, meter }
    return { ...this.#phrase, phase: beat - start }
  }
}
