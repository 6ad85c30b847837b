import { soonest, soundContext } from '@/core/notify/soundContext'
import { type Chirp, type ChirpMode, synthesizeChirp } from '@/assistant/robot/synthesizeChirp'

const AHEAD_S = 0.015

/** Plays one chirp at a time. */
export class ChirpPlayer {
  private voice: Chirp | undefined
  /** Raised by each play and stop: whoever still waits for the sound engine then gives up. */
  private generation = 0

  stop(): void {
    this.generation++
    this.voice?.stop()
    this.voice = undefined
  }

  /** Whether it started. */
  async play(voice: string, volume: number, mode: ChirpMode = 'preview'): Promise<boolean> {
    this.stop()
    if (!(Number.isFinite(volume) && volume > 0)) return false
    const mine = this.generation
    try {
      const context = soundContext(false)
      if (!context) return false
      if (context.state === 'suspended') await context.resume()
      if (mine !== this.generation || context.state !== 'running') return false
      this.voice = synthesizeChirp(context, voice, volume, mode, soonest(context) + AHEAD_S)
      return true
    } catch {
      if (mine === this.generation) this.stop()
      return false
    }
  }
}
