/*
 * Keeps the strongest bass and mid hit near each beat and derives from them how regular the bass
 * drum is and how much the mids favour every other beat. `observe` has to be called with a growing
 * phase and only starts counting once the beat is sure. `pattern` changes nothing and judges only
 * beats whose window has closed.
 */
import { clampUnit } from '@/dancer/moves/easing'

/** What was heard around one beat. */
interface QuarterHit {
  bass: number
  mid: number
}

interface QuarterPattern {
  fourOnFloor: number
  halfTimeScore: number
}

/** Half the width of a beat's window, in beats. */
const WINDOW = 0.23
const STALE_AFTER_MS = 900
const MOST_DRIFT = 0.13
/**
 * More than the 16 that are judged, as the beat still under way is stored too.
 */
const MOST_QUARTERS = 18
const PATTERN_BEATS = 16
const LOCKED = 0.38

/** Remembers on which beats the bass drum and the snare fall. */
export class QuarterEvidence {
  #heardAt = -Infinity
  /** The first beat that counts. */
  #start: number | undefined
  /** The last beat whose window has passed. */
  #end = 0
  /**
   * Fixed when counting starts, so slow changes add up: from 500, a period above 565 or below 435
   * starts anew.
   */
  #period = 500
  readonly #quarters = new Map<number, QuarterHit>()

  observe(now: number, phase: number, period: number, regularity: number, { bass, mid }: QuarterHit): void {
    if (now - this.#heardAt > STALE_AFTER_MS || Math.abs(period / this.#period - 1) > MOST_DRIFT) this.clear()
    this.#heardAt = now
    if (this.#start === undefined) {
      if (regularity < LOCKED) return
      // At phase 7.2 beat 7 still counts, since its window reaches to 7.23; at 7.3 counting starts
      // with 8.
      this.#start = Math.ceil(phase - WINDOW)
      this.#period = period
    }
    this.#end = Math.floor(phase - WINDOW)
    const beat = Math.round(phase)
    if (beat < this.#start || Math.abs(phase - beat) > WINDOW || (bass === 0 && mid === 0)) return
    const stored = this.#quarters.get(beat)
    // A hit spans several frames, so the strongest value stays.
    this.#quarters.set(beat, { bass: Math.max(bass, stored?.bass ?? 0), mid: Math.max(mid, stored?.mid ?? 0) })
    // Beats are added in rising order, so the first key of the map is the oldest.
    if (this.#quarters.size > MOST_QUARTERS) this.#quarters.delete(this.#quarters.keys().next().value!)
  }

  /** Undefined until enough beats were heard. */
  pattern(now: number, regularity: number): QuarterPattern | undefined {
    if (this.#start === undefined || regularity < LOCKED || now - this.#heardAt > STALE_AFTER_MS) return undefined
    const first = Math.max(this.#start, this.#end - PATTERN_BEATS + 1)
    const beats = Array.from({ length: Math.max(0, this.#end - first + 1) }, (_, at) => first + at)
    if (beats.length < 4) return undefined
    // Beats without a hit count as zeros and lower the share.
    const hits = beats.map((beat) => this.#quarters.get(beat) ?? { bass: 0, mid: 0 })
    const basses = hits.map(({ bass }) => bass).filter((bass) => bass > 0)
    const mean = basses.length > 0 ? basses.reduce((sum, bass) => sum + bass, 0) / basses.length : 0
    // The mean leaves out beats without bass. Basses of 0.3, 0.3, 0.3 and 0.1 give 0.17, so the
    // weak one fails and the share is 0.75.
    const threshold = Math.max(0.012, 0.68 * mean)
    const fourOnFloor = hits.filter(({ bass }) => bass >= threshold).length / hits.length
    const midOf = (parity: number) => {
      // Parity follows the beat's own number, so the halves don't swap as the range moves on. At
      // least four beats in a row leave neither half empty.
      const mids = hits.filter((_, at) => (first + at) % 2 === parity).map(({ mid }) => mid)
      return mids.reduce((sum, mid) => sum + mid, 0) / mids.length
    }
    const even = midOf(0)
    const odd = midOf(1)
    const backbeat = Math.abs(even - odd) / Math.max(0.024, even + odd)
    // A steady bass drum cancels the score: it counts fully up to a share of 0.5, by half at 0.69
    // and not at all from 0.88.
    return { fourOnFloor, halfTimeScore: backbeat * clampUnit((0.88 - fourOnFloor) / 0.38) }
  }

  /** Whoever loses the sound loses it here too. */
  forgetSound(): void {
    // `pattern` is undefined from now on, and the next `observe` sees an endless gap and clears
    // the beats.
    this.#heardAt = -Infinity
  }

  clear(): void {
    this.#start = undefined
    this.#quarters.clear()
  }
}
