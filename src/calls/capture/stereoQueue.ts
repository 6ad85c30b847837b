/** 150 ms: what waits longer is dropped rather than played late. */
export const MAX_FRAMES = 7200
/** 40 ms: what must have gathered before it plays, also after it ran dry. */
export const START_FRAMES = 1920

/** One source of sound: a ring of frames, each a left and a right sample. */
export class StereoQueue {
  readonly #ring = new Int16Array(MAX_FRAMES * 2)
  #at = 0
  #count = 0
  #playing = false

  push(bytes: ArrayBuffer): void {
    const all = new Int16Array(bytes, 0, Math.floor(bytes.byteLength / 4) * 2)
    const samples = all.subarray(Math.max(0, all.length - MAX_FRAMES * 2))
    const frames = samples.length / 2
    if (!frames) return
    const late = Math.max(0, this.#count + frames - MAX_FRAMES)
    this.#at = (this.#at + late) % MAX_FRAMES
    this.#count -= late
    const start = ((this.#at + this.#count) % MAX_FRAMES) * 2
    const first = samples.subarray(0, this.#ring.length - start)
    this.#ring.set(first, start)
    this.#ring.set(samples.subarray(first.length))
    this.#count += frames
  }

  /** Adds what it holds to a block; nothing while it gathers. */
  mix(left: Float32Array, right: Float32Array): void {
    const frames = left.length
    if (this.#count < frames) this.#playing = false
    if (!this.#playing && this.#count < Math.max(START_FRAMES, frames)) return
    this.#playing = true
    for (let frame = 0; frame < frames; frame++) {
      const at = ((this.#at + frame) % MAX_FRAMES) * 2
      left[frame]! += this.#ring[at]! / 32768
      right[frame]! += this.#ring[at + 1]! / 32768
    }
    this.#at = (this.#at + frames) % MAX_FRAMES
    this.#count -= frames
  }
}
