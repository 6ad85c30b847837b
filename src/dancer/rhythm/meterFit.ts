import { clampUnit, wrap } from '@/dancer/moves/easing'

/** How strongly a beat was hit; the index counts beats. */
export interface BeatAccent {
  index: number
  strength: number
}

export interface MeterEstimate {
  size: 3 | 4
  /** Which of the beats begins the bar. */
  offset: number
  confidence: number
}

const MOST_ACCENTS = 24
const FEWEST_PER_SLOT = 3
const AUDIBLE_ACCENT = 0.014
const CLEAR_MARGIN = 0.18
const VOTES = 3
const UNKNOWN: MeterEstimate = { size: 4, offset: 0, confidence: 0 }

/** How well every third or fourth accent stands out. */
export function fitMeter(accents: readonly BeatAccent[], size: 3 | 4): MeterEstimate {
  const slots = Array.from({ length: size }, (): number[] => [])
  for (const { index, strength } of accents) slots[wrap(index, size)]!.push(strength)
  const means = slots.map((hits) =>
    hits.length < FEWEST_PER_SLOT ? 0 : hits.reduce((sum, hit) => sum + hit, 0) / hits.length,
  )
  const top = Math.max(...means)
  const offset = means.indexOf(top)
  if (top < AUDIBLE_ACCENT || slots.some((hits) => hits.length < FEWEST_PER_SLOT))
    return { size, offset, confidence: 0 }
  const runnerUp = Math.max(...means.filter((_, slot) => slot !== offset))
  const ones = slots[offset]!
  const share = ones.filter((hit) => hit > 1.12 * runnerUp).length / ones.length
  return { size, offset, confidence: clampUnit((1.5 * (top - runnerUp)) / top) * share }
}

/** Learns from the accents where the bars begin. */
export class MeterVote {
  #accents: BeatAccent[] = []
  #candidate = ''
  #votes = 0
  /** The newest accent may still get stronger. */
  #swells = false
  meter = UNKNOWN

  record(index: number, strength: number): void {
    const last = this.#accents.at(-1)
    if (last && index <= last.index) return
    this.#accents = [...this.#accents, { index, strength }].slice(-MOST_ACCENTS)
    this.#swells = true
  }

  /** A hit swells for some frames. */
  strengthen(strength: number): void {
    const last = this.#accents.at(-1)
    if (last) last.strength = Math.max(last.strength, strength)
  }

  /** Once for each accent, as soon as it is as strong as it gets: half a hit on "one" would speak against it. */
  vote(): void {
    if (!this.#swells) return
    this.#swells = false
    const three = fitMeter(this.#accents, 3)
    const four = fitMeter(this.#accents, 4)
    const best = three.confidence > four.confidence ? three : four
    const margin = Math.max(0, best.confidence - 0.85 * Math.min(three.confidence, four.confidence))
    if (margin < CLEAR_MARGIN) {
      this.meter = { ...this.meter, confidence: this.meter.confidence * 0.78 }
      this.#candidate = ''
      this.#votes = 0
      return
    }
    const key = `${best.size}/${best.offset}`
    this.#votes = key === this.#candidate ? this.#votes + 1 : 1
    this.#candidate = key
    if (this.#votes >= VOTES) this.meter = { ...best, confidence: margin }
  }

  /** The beats were counted wrongly; the bars may still be right. */
  forgetAccents(): void {
    this.#accents = []
    this.#swells = false
  }

  clear(): void {
    this.forgetAccents()
    this.#candidate = ''
    this.#votes = 0
    this.meter = UNKNOWN
  }
}
