import type { DanceAudioFrame } from '@/dancer/ear/danceFrame'
import { BeatTracker } from '@/dancer/rhythm/beatTracker'
import type { DanceRhythm } from '@/dancer/rhythm/danceRhythm'

/** From here on the dancers trust the bars that are heard. */
export const SURE_METER = 0.32

export interface RhythmTick {
  /** Beats so far; whole ones lie on the music's beats. */
  phase: number
  /** 0 while nobody knows where the bars begin. */
  beatInMeasure: number
  meter: 3 | 4
}

/** The beat that one view dances to. */
export class RhythmClock {
  readonly #tracker = new BeatTracker()
  #rhythm = this.#tracker.readRhythm()

  /** @param now in ms */
  update(now: number, frame: DanceAudioFrame | null): RhythmTick {
    const phase = this.#tracker.update(now, frame)
    const { meter, meterConfidence, beatInMeasure } = (this.#rhythm = this.#tracker.readRhythm())
    return { phase, meter, beatInMeasure: meter === 3 && meterConfidence > SURE_METER ? beatInMeasure : 0 }
  }

  /** As of the last update. */
  get rhythm(): DanceRhythm {
    return this.#rhythm
  }
}
