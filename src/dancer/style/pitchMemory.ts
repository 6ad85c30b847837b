/*
 * Keeps a running average of the chroma it is shown and reads from it, now and then, whether the
 * sound is harmonic and minor.
 */
import { detectKey } from '@/dancer/ear/musicalKey'

const BLEND = 0.16
const CHECK_EVERY_MS = 450
const FORGET_AFTER_MS = 1100

/** Follows the notes of some seconds, and tells their key. */
export class PitchMemory {
  #chroma: number[] = []
  #checkedAt = -Infinity
  #heardAt = -Infinity
  harmonic = false
  minor = false

  observe(now: number, chroma: readonly number[] | undefined): void {
    if (!chroma) {
      if (now - this.#heardAt > FORGET_AFTER_MS) this.clear()
      return
    }
    this.#heardAt = now
    // A place not held yet counts as 0: a first weight of 1 gives 0.16, a second one 0.2944.
    this.#chroma = chroma.map((weight, at) => {
      const before = this.#chroma[at] ?? 0
      return before + BLEND * (weight - before)
    })
    // Between two checks the last answer stands.
    if (now - this.#checkedAt < CHECK_EVERY_MS) return
    this.#checkedAt = now
    const { harmonic, minor } = detectKey(this.#chroma)
    this.harmonic = harmonic
    this.minor = minor
  }

  clear(): void {
    this.#chroma = []
    this.#checkedAt = this.#heardAt = -Infinity
    this.harmonic = this.minor = false
  }
}
