const WINDOW_SECONDS = 7
const EVERY_SECONDS = 3

/** Brings a sound to a lower rate, and hands out its last seconds again and again. */
export class SoundWindows {
  readonly #rate: number
  readonly #inputRate: number
  readonly #onWindow: (samples: Float32Array<ArrayBuffer>) => void
  readonly #ring: Float32Array<ArrayBuffer>
  #at = 0
  #untilWindow: number
  #weight = 0
  #sum = 0

  constructor(rate: number, inputRate: number, onWindow: (samples: Float32Array<ArrayBuffer>) => void) {
    this.#rate = rate
    this.#inputRate = inputRate
    this.#onWindow = onWindow
    this.#ring = new Float32Array(WINDOW_SECONDS * rate)
    this.#untilWindow = this.#ring.length
  }

  /** Each sample of the lower rate is the mean of the time that it covers. */
  push(samples: Float32Array): void {
    for (const sample of samples) {
      const part = Math.min(this.#rate, this.#inputRate - this.#weight)
      this.#sum += sample * part
      this.#weight += part
      if (this.#weight < this.#inputRate) continue
      this.#write(this.#sum / this.#inputRate)
      this.#weight = this.#rate - part
      this.#sum = sample * this.#weight
    }
  }

  #write(sample: number): void {
    this.#ring[this.#at] = sample
    this.#at = (this.#at + 1) % this.#ring.length
    if (--this.#untilWindow > 0) return
    const window = new Float32Array(this.#ring.length)
    window.set(this.#ring.subarray(this.#at))
    window.set(this.#ring.subarray(0, this.#at), this.#ring.length - this.#at)
    this.#untilWindow = EVERY_SECONDS * this.#rate
    this.#onWindow(window)
  }
}
