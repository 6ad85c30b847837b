/** One frame of the capture. */
const VOICE_FRAME_MS = 200
const VOICE_MIN_LEVEL = 0.006
const VOICE_NOISE_FACTOR = 2.5
/** Within an utterance a voice may sink this far. */
const HYSTERESIS = 0.75
const NOISE_SMOOTHING = 0.16
const VOICE_SILENCE_MS = 600
const VOICE_MAX_UTTERANCE_MS = 7200

/** How loud a frame is: the root of its mean square. */
export function levelOf(samples: Float32Array): number {
  let sum = 0
  for (let at = 0; at < samples.length; at++) sum += samples[at]! ** 2
  return Math.sqrt(sum / samples.length)
}

/** What a frame is: outside of any utterance, its first one, one in it, or its last. */
type FrameKind = 'quiet' | 'first' | 'inside' | 'last'

/** Tells by the loudness of its frames where somebody speaks. */
export class UtteranceMeter {
  private noise = 0
  private quietMs = 0
  private lengthMs = 0
  private lowest = Infinity
  private paused = false

  get speaking(): boolean {
    return this.lengthMs > 0
  }

  hear(level: number): FrameKind {
    const wasSpeaking = this.speaking
    const threshold = Math.max(VOICE_MIN_LEVEL, VOICE_NOISE_FACTOR * this.noise)
    const loud = level >= threshold * (wasSpeaking ? HYSTERESIS : 1)
    if (!wasSpeaking && !loud) {
      this.noise += NOISE_SMOOTHING * (level - this.noise)
      return 'quiet'
    }
    this.lengthMs += VOICE_FRAME_MS
    this.quietMs = loud ? 0 : this.quietMs + VOICE_FRAME_MS
    this.paused ||= !loud
    this.lowest = Math.min(this.lowest, level)
    if (this.quietMs >= VOICE_SILENCE_MS || this.lengthMs >= VOICE_MAX_UTTERANCE_MS) return 'last'
    return wasSpeaking ? 'inside' : 'first'
  }

  /**
   * The utterance was recognised. One that lasted as long as any may, without a pause and without a word, was no voice
   * but the room: from now on that is its silence.
   */
  finish(heardWords: boolean): void {
    if (!heardWords && !this.paused && this.lengthMs >= VOICE_MAX_UTTERANCE_MS) this.noise = this.lowest
    this.lengthMs = this.quietMs = 0
    this.lowest = Infinity
    this.paused = false
  }
}
