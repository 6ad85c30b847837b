import { phraseBeats } from '@/dancer/choreography/styleMoves'
import type { StyleClockEntry } from '@/dancer/danceMoment'
import { smootherStep } from '@/dancer/moves/easing'
import type { DanceStyle } from '@/music/tags/danceStyle'

const STYLE_CROSSFADE_BEATS = 2
/** The old style slows down that soon. */
const OUTGOING_SETTLE_BEATS = 0.4

interface StyleClockUpdate {
  current: StyleClockEntry
  /** The style before, on a beat of its own that comes to rest. */
  previous?: { clock: StyleClockEntry; beat: number }
  /** How far the current style has taken over. */
  blend: number
}

/** Changes the style at the end of a phrase, never within one. */
export class StyleClock {
  #current: StyleClockEntry
  #previous: StyleClockEntry | undefined
  #changedAt = -Infinity
  #lastPhrase: number

  constructor(style: DanceStyle, beat = 0, stuntEnergy = 0) {
    this.#current = { style, startBeat: 0, stuntEnergy }
    this.#lastPhrase = Math.floor(beat / phraseBeats(style))
  }

  /** @param measureOffset beats since the bar began: a waltz starts with a bar */
  update(
    beat: number,
    style: DanceStyle,
    allowChange: boolean,
    stuntEnergy: number,
    measureOffset = 0,
  ): StyleClockUpdate {
    const phrase = Math.floor((beat - this.#current.startBeat) / phraseBeats(this.#current.style))
    if (phrase > this.#lastPhrase) {
      this.#lastPhrase = phrase
      this.#current = { ...this.#current, stuntEnergy }
      if (allowChange && style !== this.#current.style && beat >= this.#changedAt + STYLE_CROSSFADE_BEATS) {
        this.#previous = this.#current
        this.#changedAt = beat
        this.#current = { style, startBeat: Math.floor(beat) - (style === 'waltz' ? measureOffset : 0), stuntEnergy }
        this.#lastPhrase = 0
      }
    }
    const since = beat - this.#changedAt
    const blend = since < STYLE_CROSSFADE_BEATS ? smootherStep(since / STYLE_CROSSFADE_BEATS) : 1
    if (blend === 1) this.#previous = undefined
    const current = this.#current
    if (!this.#previous) return { current, blend }
    const rest = OUTGOING_SETTLE_BEATS * (1 - Math.exp(-since / OUTGOING_SETTLE_BEATS))
    return { current, blend, previous: { clock: this.#previous, beat: this.#changedAt + rest } }
  }
}
