/** How often the connection's own statistics tell a level; without ears of its own the meter glides between them. */
export const CALL_QUALITY_POLL_MS = 1500

const SAMPLES = 512

/** How loud a voice is, for pictures that ask at every frame. */
export class VoiceMeter {
  private from = 0
  private to = 0
  private at = 0
  private track: MediaStreamTrack | undefined
  private analyser: AnalyserNode | undefined
  private unplug = () => {}
  private readonly samples = new Uint8Array(SAMPLES)

  /** From 0 to 1. */
  readonly read = (): number => {
    if (this.analyser) {
      this.analyser.getByteTimeDomainData(this.samples)
      let sum = 0
      // Whole numbers in a plain loop take a tenth of the time where the browser hasn't compiled it.
      for (let i = 0; i < SAMPLES; i++) {
        const swing = this.samples[i]! - 128
        sum += swing * swing
      }
      return Math.min(1, Math.sqrt(sum / SAMPLES) / 32)
    }
    const passed = Math.min(1, Math.max(0, (performance.now() - this.at) / CALL_QUALITY_POLL_MS))
    return this.from + (this.to - this.from) * passed
  }

  /** What the statistics say, from 0 to 1. */
  tell(level = 0): void {
    this.from = this.read()
    this.to = Math.min(1, 3 * level)
    this.at = performance.now()
  }

  /** Listens to the stream's first live voice. Where the browser refuses, the statistics remain. */
  listen(context: AudioContext | undefined, stream: MediaStream | undefined): void {
    const track = stream?.getAudioTracks().find(({ readyState }) => readyState === 'live')
    if (track === this.track) return
    this.deafen()
    this.track = track
    if (!context || !track) return
    try {
      const heard = new MediaStream([track])
      const source = context.createMediaStreamSource(heard)
      const analyser = context.createAnalyser()
      analyser.fftSize = SAMPLES
      source.connect(analyser)
      this.analyser = analyser
      this.unplug = () => {
        source.disconnect()
        heard.removeTrack(track) // else the voice would keep it for as long as the call goes on
      }
    } catch {
      this.analyser = undefined
    }
  }

  deafen(): void {
    this.unplug()
    this.unplug = () => {}
    this.analyser = undefined
    this.track = undefined
  }

  reset(): void {
    this.from = this.to = this.at = 0
  }
}
