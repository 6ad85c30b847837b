import { clampUnit, wrap } from '@/dancer/moves/easing'

/** How strongly a beat was hit; the index counts beats. */
interface BeatAccent {
  index: number
  strength: number
}

interface MeterEstimate {
  size: 3 | 4
  /** Which of the beats begins the bar. */
  offset: number
  confidence: number
}

const MOST_ACCENTS = 24
const MOST_HITS = 64
const FEWEST_PER_SLOT = 3
const AUDIBLE_ACCENT = 0.014
const CLEAR_MARGIN = 0.18
const VOTES = 3
const UNKNOWN: MeterEstimate = { size: 4, offset: 0, confidence: 0 }

/** How well every third or fourth accent stands out. */
function fitMeter(accents: readonly BeatAccent[], size: 3 | 4): MeterEstimate {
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

/** A hit between the beats has no index. */
interface Hit {
  at: number
  index: number | undefined
  strength: number
}

/** Learns from the accents where the bars begin. */
export class MeterVote {
  #hits: Hit[] = []
  #candidate = ''
  #votes = 0
  /** The newest accent may still get stronger. */
  #swells = false
  meter = UNKNOWN

  hear(at: number, strength: number): void {
    this.#hits = [...this.#hits, { at, index: undefined, strength }].slice(-MOST_HITS)
  }

  /** A hit swells for some frames; only all of them together tell how strong it is. */
  strengthen(more: number): void {
    const last = this.#hits.at(-1)
    if (last) last.strength += more
  }

  /** The newest hit is that beat. */
  record(index: number): void {
    const last = this.#hits.at(-1)
    if (!last || this.#hits.some((hit) => hit !== last && hit.index !== undefined && hit.index >= index)) return
    last.index = index
    this.#swells = true
  }

  /** Where the beats were counted wrongly, the hits are still right. */
  recount(now: number, phase: number, period: number): void {
    let before = -Infinity
    for (const hit of this.#hits) {
      const beat = phase - (now - hit.at) / period
      const index = Math.round(beat)
      const isBeat = Math.abs(beat - index) <= 0.25 && index > before
      hit.index = isBeat ? index : undefined
      if (isBeat) before = index
    }
  }

  /** Once for each accent, as soon as it is as strong as it gets: half a hit on "one" would speak against it. */
  vote(): void {
    if (!this.#swells) return
    this.#swells = false
    const accents = this.#hits
      .flatMap(({ index, strength }) => (index === undefined ? [] : [{ index, strength }]))
      .slice(-MOST_ACCENTS)
    const three = fitMeter(accents, 3)
    const four = fitMeter(accents, 4)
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

  clear(): void {
    this.#hits = []
    this.#swells = false
    this.#candidate = ''
    this.#votes = 0
    this.meter = UNKNOWN
  }
}
