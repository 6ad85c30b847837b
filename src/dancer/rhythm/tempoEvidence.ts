import { clampUnit } from '@/dancer/moves/easing'

/** 120 beats a minute. */
export const DEFAULT_PERIOD = 500
/** 57 to 214 beats a minute. */
export const SHORTEST_PERIOD = 280
export const LONGEST_PERIOD = 1050
const SILENCE_MS = 1700
const MOST_INTERVALS = 7
const MISTAKEN = 0.08

/** Learns the tempo from the time between beats. All in ms. */
export class TempoEvidence {
  #intervals: number[] = []
  targetPeriod = DEFAULT_PERIOD

  get count(): number {
    return this.#intervals.length
  }

  /** Whether it was short or long enough to tell a tempo; false after a silence, which ends the evidence. */
  note(interval: number, period: number, isLocked: boolean): boolean {
    let beat = interval
    if (isLocked && interval > 1.75 * period) {
      const skipped = Math.round(interval / period)
      const folded = interval / skipped
      if ((skipped === 2 || skipped === 3) && Math.abs(folded - period) < 0.13 * period) beat = folded
    }
    if (beat < SHORTEST_PERIOD || beat > LONGEST_PERIOD) return interval <= SILENCE_MS
    this.#intervals = [...this.#intervals, beat].slice(-MOST_INTERVALS)
    const median = this.#intervals.toSorted((a, b) => a - b)[Math.floor(this.count / 2)]!
    this.targetPeriod += (this.count < 3 ? 0.58 : 0.35) * (median - this.targetPeriod)
    return true
  }

  /** How even the beats come, and whether they still do. */
  regularity(sinceBeat: number): number {
    if (this.count < 2) return 0
    const off = this.#intervals.reduce((sum, interval) => sum + Math.abs(interval - this.targetPeriod), 0)
    const deviation = off / (this.count * this.targetPeriod)
    const late = Math.max(0, sinceBeat - 1.35 * this.targetPeriod)
    return clampUnit(1 - 3 * deviation) * Math.min(1, this.count / 4) * clampUnit(1 - late / 1300)
  }

  /** Begins anew where the tempo was mistaken, and says so. */
  correct(period: number): boolean {
    if (Math.abs(this.targetPeriod / period - 1) < MISTAKEN) return false
    this.targetPeriod = period
    this.clear()
    return true
  }

  clear(): void {
    this.#intervals = []
  }
}
