import { audioEngine } from '@/cabinmedia/mixer/audioEngine'

/** Tells how loud a track is right now. */
export interface VoiceMeter {
  readonly track: MediaStreamTrack
  /** 0 to 1. */
  level(): number
  close(): void
}

/** What listens to a stream stays in memory as long as its context: this one ends with the last meter. */
const engine = audioEngine()
let open = 0

/** Null without an audio engine. */
export function voiceMeter(track: MediaStreamTrack): VoiceMeter | null {
  try {
    const context = engine.context()
    if (!context) return null
    const analyser = new AnalyserNode(context, { fftSize: 512, smoothingTimeConstant: 0.5 })
    const source = context.createMediaStreamSource(new MediaStream([track]))
    source.connect(analyser)
    open++
    const samples = new Float32Array(analyser.fftSize)
    return {
      track,
      level() {
        analyser.getFloatTimeDomainData(samples)
        return Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length)
      },
      close() {
        source.disconnect()
        if (--open === 0) engine.close()
      },
    }
  } catch {
    return null
  }
}
