/* The browser's analyser in numbers, so that the ear can be tried without a browser. */

/** A "playback" context gets its sound in such blocks. */
const BLOCK = 1024

/**
 * Must be a power of two, for the mirrored bits and the halving turns.
 */
const SIZE = 4096
const table = (value: (turn: number) => number) =>
  Float64Array.from({ length: SIZE }, (_, at) => value((2 * Math.PI * at) / SIZE))
const COS = table(Math.cos)
const SIN = table(Math.sin)
/**
 * Fades a piece from 0 at its start to 1 in the middle and back, so its cut ends do not smear over
 * the bins.
 */
const BLACKMAN = table((turn) => 0.42 - 0.5 * Math.cos(turn) + 0.08 * Math.cos(2 * turn))
/**
 * Reverses the twelve bits of each index: 1 becomes 2048, and 3 becomes 3072.
 */
const MIRRORED = Uint16Array.from({ length: SIZE }, (_, at) => {
  let mirrored = 0
  for (let bit = 1; bit < SIZE; bit *= 2) mirrored = mirrored * 2 + (at & bit ? 1 : 0)
  return mirrored
})

/** The fast Fourier transform, in place; what goes in stands in mirrored order. */
function transform(real: Float64Array, imaginary: Float64Array): void {
  // Joins pairs of short spectra into ones twice as long, from 1 up to 4096. The step through the
  // tables halves along with it.
  for (let half = 1, turn = SIZE / 2; half < SIZE; half *= 2, turn /= 2)
    for (let k = 0; k < half; k++) {
      const cos = COS[k * turn]!
      const sin = SIN[k * turn]!
      for (let low = k; low < SIZE; low += 2 * half) {
        const high = low + half
        const r = real[high]! * cos + imaginary[high]! * sin
        const i = imaginary[high]! * cos - real[high]! * sin
        // The high half is written first, because it still needs the old low values.
        real[high] = real[low]! - r
        imaginary[high] = imaginary[low]! - i
        real[low]! += r
        imaginary[low]! += i
      }
    }
}

class ModelAnalyser {
  fftSize = SIZE
  smoothingTimeConstant = 0.8
  /**
   * Below any count of played samples, so the first reading always listens.
   */
  #heard = -1
  readonly #real = new Float64Array(SIZE)
  readonly #imaginary = new Float64Array(SIZE)
  readonly #magnitudes = new Float64Array(SIZE / 2)
  readonly #context: ModelContext
  constructor(context: ModelContext) {
    this.#context = context
  }
  connect(): void {}
  disconnect(): void {}

  getFloatTimeDomainData(into: Float32Array): void {
    const { played, output } = this.#context
    // Ends with the sample played last; places before the start of the song read as 0.
    for (let at = 0; at < into.length; at++) into[at] = output[played - into.length + at] ?? 0
  }

  getFloatFrequencyData(into: Float32Array): void {
    this.#listen()
    // An empty bin gives -Infinity here, while the bytes below turn it into 0.
    for (let bin = 0; bin < into.length; bin++) into[bin] = 20 * Math.log10(this.#magnitudes[bin]!)
  }

  getByteFrequencyData(into: Uint8Array): void {
    this.#listen()
    for (let bin = 0; bin < into.length; bin++) {
      const decibels = 20 * Math.log10(this.#magnitudes[bin]!)
      // Spreads -100 to -30 decibels over the byte: -65 gives 127, and what lies outside is
      // clamped.
      into[bin] = Math.max(0, Math.min(255, Math.floor((255 * (decibels + 100)) / 70)))
    }
  }

  /** Smooths once for each new piece of sound. */
  #listen(): void {
    const { played, output } = this.#context
    // Reading floats and bytes at the same position must not smooth twice.
    if (played === this.#heard) return
    this.#heard = played
    const real = this.#real
    // The last transform left its results here. The real part needs no clearing, as the mirrored
    // order fills each place.
    const imaginary = this.#imaginary.fill(0)
    const from = played - SIZE
    for (let at = 0; at < SIZE; at++) real[MIRRORED[at]!] = (output[from + at] ?? 0) * BLACKMAN[at]!
    transform(real, imaginary)
    const smoothing = this.smoothingTimeConstant
    for (let bin = 0; bin < SIZE / 2; bin++) {
      const magnitude = Math.sqrt(real[bin]! ** 2 + imaginary[bin]! ** 2) / SIZE
      this.#magnitudes[bin] = smoothing * this.#magnitudes[bin]! + (1 - smoothing) * magnitude
    }
  }
}

/** Plays samples through one gain into one analyser, as far as `moveTo` says. */
export class ModelContext {
  state = 'running'
  played = 0
  readonly output: Float32Array
  readonly sampleRate: number
  readonly #samples: Float32Array
  #gain = 1
  #target = 1
  #glide = 1

  constructor(samples: Float32Array, sampleRate: number) {
    this.#samples = samples
    this.sampleRate = sampleRate
    this.output = new Float32Array(samples.length)
  }

  get currentTime(): number {
    return this.played / this.sampleRate
  }

  /** What the ear takes for the player's node. */
  get source(): AudioNode {
    // Carries only what is listed, and leads back to this context.
    return { context: this, connect() {}, disconnect() {} } as unknown as AudioNode
  }

  createAnalyser(): ModelAnalyser {
    return new ModelAnalyser(this)
  }

  createGain(): unknown {
    // The start time is ignored: the glide begins with the next sample played. Each sample then
    // covers the same share of what remains, following a time constant in seconds.
    const setTargetAtTime = (target: number, _at: number, glide: number) => {
      this.#target = target
      this.#glide = 1 - Math.exp(-1 / (glide * this.sampleRate))
    }
    // Each gain made here steers the one gain of the context.
    return { gain: { setTargetAtTime }, connect() {}, disconnect() {} }
  }

  moveTo(seconds: number): void {
    // Only whole blocks are played, so at 44100 Hz the first sixtieth of a second, 735 samples,
    // still plays nothing and the second reaches 1024. An earlier time than before changes
    // nothing.
    const end = Math.min(this.#samples.length, Math.floor((seconds * this.sampleRate) / BLOCK) * BLOCK)
    for (; this.played < end; this.played++) {
      this.#gain += (this.#target - this.#gain) * this.#glide
      this.output[this.played] = this.#samples[this.played]! * this.#gain
    }
  }
}
