export interface VoiceGateSettings {
  /** The threshold follows the noise of the room. */
  auto: boolean
  /** In dB, where it doesn't. */
  threshold: number
  /** Everything passes. */
  bypass: boolean
  enabled: boolean
}

/** How loud it is, against what, and whether it passes. */
export interface VoiceGateLevel {
  db: number
  threshold: number
  passing: boolean
}

const QUIET_FLOOR_DB = -61
const SILENCE_DB = -80
/** A sound that stays as loud as it is for that long is noise, also a loud one. */
const STEADY_S = 0.65
/** The gate stays open between words. */
const HOLD_S = 0.18
const ATTACK_S = 0.002
const RELEASE_S = 0.025
const LEVELS_PER_SECOND = 15

const within = (min: number, max: number, value: number) => Math.min(max, Math.max(min, value))

function loudness(samples: Float32Array): number {
  let sum = 0
  for (let at = 0; at < samples.length; at++) sum += samples[at]! * samples[at]!
  return Math.max(SILENCE_DB, 10 * Math.log10(Math.max(1e-8, sum / samples.length)))
}

/** Lets a voice pass, and keeps the noise of a room out. Runs on the audio thread: nothing is made for each block. */
export class VoiceGate {
  #settings: VoiceGateSettings
  readonly #sampleRate: number
  readonly #attack: number
  readonly #release: number
  /** How loud the room is while nobody speaks. */
  #floor = QUIET_FLOOR_DB
  #slowDb = SILENCE_DB
  #steady = 0
  #hold = 0
  #gain = 0
  #enabled = false
  #frames = 0

  constructor(sampleRate: number, settings: VoiceGateSettings) {
    this.#sampleRate = sampleRate
    this.#settings = settings
    this.#attack = 1 - Math.exp(-1 / (ATTACK_S * sampleRate))
    this.#release = 1 - Math.exp(-1 / (RELEASE_S * sampleRate))
  }

  /** The gate is shut until the first settings come; what it learned ends with each switching off. */
  configure(settings: VoiceGateSettings): void {
    if (!settings.enabled || !this.#enabled) {
      this.#floor = QUIET_FLOOR_DB
      this.#slowDb = SILENCE_DB
      this.#steady = this.#hold = this.#gain = 0
    }
    this.#settings = settings
    this.#enabled = settings.enabled
  }

  get #autoThreshold(): number {
    return within(-58, -28, this.#floor + 12)
  }

  #learn(db: number, seconds: number): void {
    this.#slowDb += (db - this.#slowDb) * Math.min(1, seconds * 8)
    this.#steady = Math.abs(db - this.#slowDb) < 2 ? this.#steady + seconds : 0
    if (db >= this.#autoThreshold && this.#steady <= STEADY_S) return
    const wanted = Math.min(-39, db)
    this.#floor += (wanted - this.#floor) * Math.min(1, seconds * (wanted < this.#floor ? 2.7 : 1.6))
  }

  /** Writes what passes; answers the level when it is time to tell it. The output must be silent before. */
  process(input: Float32Array, output: Float32Array): VoiceGateLevel | null {
    if (!this.#enabled) return null
    const { auto, bypass } = this.#settings
    const db = loudness(input)
    const seconds = input.length / this.#sampleRate
    if (auto) this.#learn(db, seconds)
    const threshold = auto ? this.#autoThreshold : this.#settings.threshold
    this.#hold = db >= threshold ? HOLD_S : Math.max(0, this.#hold - seconds)
    const passing = bypass || this.#hold > 0
    const target = passing ? 1 : 0
    const speed = passing ? this.#attack : this.#release
    for (let at = 0; at < input.length; at++) {
      this.#gain += (target - this.#gain) * speed
      output[at] = input[at]! * this.#gain
    }
    this.#frames += input.length
    if (this.#frames < this.#sampleRate / LEVELS_PER_SECOND) return null
    this.#frames = 0
    return { db, threshold, passing }
  }
}
