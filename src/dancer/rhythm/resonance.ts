import { DEFAULT_PERIOD, LONGEST_PERIOD, SHORTEST_PERIOD } from '@/dancer/rhythm/tempoEvidence'

/** How long a string swings on: some six beats. */
const SWINGS_MS = 3000
const FINENESS = 1.01
/** In octaves around 120 beats a minute: farther off, people rather hear the half or the double as the beat. */
const TASTE = 0.5
/** Of all that begins, so much has to fall together. */
const CLEAR = 0.1
/** So much stronger another tempo has to swing, once the music is known: else it would change to and fro. */
const STRONGER = 0.3
const KNOWN_MS = 15_000

/** A hit plucks for as long as it grows, and its middle counts: the beat was that much earlier. */
const LATE_MS = 45

/** The beat that swings. */
interface Swing {
  period: number
  /** In beats, whole on the beat. */
  phase: number
}

interface TunedString {
  period: number
  taste: number
  /** Where it is in its swing. */
  x: number
  y: number
}

function tune(period: number): TunedString {
  const octaves = Math.log2(period / DEFAULT_PERIOD)
  return { period, taste: Math.exp(-0.5 * (octaves / TASTE) ** 2), x: 0, y: 0 }
}

const swingOf = ({ x, y, taste }: TunedString) => Math.hypot(x, y) * taste

/**
 * A string for each tempo. All that begins in the music plucks all of them, and the one whose beat it is swings most:
 * so seconds of music tell the beat, and no single hit can mislead.
 */
export class Resonance {
  readonly #strings: TunedString[] = []
  #plucked = 0
  #heardMs = 0
  #loudest: TunedString | undefined

  constructor() {
    const lowest = Math.ceil(Math.log(SHORTEST_PERIOD / DEFAULT_PERIOD) / Math.log(FINENESS))
    for (let at = lowest; DEFAULT_PERIOD * FINENESS ** at <= LONGEST_PERIOD; at++)
      this.#strings.push(tune(DEFAULT_PERIOD * FINENESS ** at))
  }

  hear(step: number, strength: number): void {
    const fading = Math.exp(-step / SWINGS_MS)
    const pluck = strength ** 2 * step
    this.#plucked = this.#plucked * fading + pluck
    this.#heardMs = Math.min(KNOWN_MS, this.#heardMs + step)
    const lead = 1 + (STRONGER * this.#heardMs) / KNOWN_MS
    let most = this.#loudest ? lead * swingOf(this.#loudest) : 0
    for (const string of this.#strings) {
      const turn = (2 * Math.PI * step) / string.period
      const cos = Math.cos(turn) * fading
      const sin = Math.sin(turn) * fading
      const { x, y } = string
      string.x = x * cos - y * sin + pluck
      string.y = x * sin + y * cos
      const swing = swingOf(string)
      if (swing <= most) continue
      most = swing
      this.#loudest = string
    }
  }

  /** Undefined while nothing clearly swings. */
  get beat(): Swing | undefined {
    const string = this.#loudest
    if (!string || Math.hypot(string.x, string.y) < CLEAR * this.#plucked) return undefined
    return { period: string.period, phase: Math.atan2(string.y, string.x) / (2 * Math.PI) + LATE_MS / string.period }
  }

  clear(): void {
    for (const string of this.#strings) string.x = string.y = 0
    this.#plucked = this.#heardMs = 0
    this.#loudest = undefined
  }
}
