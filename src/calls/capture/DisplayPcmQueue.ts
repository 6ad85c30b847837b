/** 150 ms. */
const LIMIT_FRAMES = 7200

/** A phone's sound between its chunks and the audio engine. */
export class DisplayPcmQueue {
  readonly #chunks: Int16Array[] = []
  /** Samples of the first chunk that are played already. */
  #offset = 0
  #frames = 0

  push(bytes: Uint8Array): void {
    const length = bytes.byteLength - (bytes.byteLength % 4)
    if (!length) return
    this.#chunks.push(new Int16Array(bytes.slice(0, length).buffer))
    this.#frames += length / 4
    while (this.#frames > LIMIT_FRAMES && this.#chunks.length > 1) {
      this.#frames -= (this.#chunks.shift()!.length - this.#offset) / 2
      this.#offset = 0
    }
  }

  /** What it can't fill is silence. */
  pull(left: Float32Array, right: Float32Array): void {
    for (let frame = 0; frame < left.length; frame++) {
      const [chunk] = this.#chunks
      left[frame] = (chunk?.[this.#offset] ?? 0) / 32768
      right[frame] = (chunk?.[this.#offset + 1] ?? 0) / 32768
      if (!chunk) continue
      this.#offset += 2
      this.#frames--
      if (this.#offset < chunk.length) continue
      this.#chunks.shift()
      this.#offset = 0
    }
  }
}
