const GLIDE_S = 0.02

/** One voice on its way through gain and limiter. */
export interface VoiceBoost {
  readonly track: MediaStreamTrack
  /** What is to be played instead. */
  readonly stream: MediaStream
  setGain(gain: number): void
  close(): void
}

/** Throws where the audio engine refuses. */
export function voiceBoost(context: AudioContext, track: MediaStreamTrack, gain: number): VoiceBoost {
  const source = context.createMediaStreamSource(new MediaStream([track]))
  const level = new GainNode(context, { gain })
  const limiter = new DynamicsCompressorNode(context, {
    threshold: -3,
    knee: 0,
    ratio: 20,
    attack: 0.003,
    release: 0.1,
  })
  const output = context.createMediaStreamDestination()
  source.connect(level).connect(limiter).connect(output)
  return {
    track,
    stream: output.stream,
    setGain: (next) => void level.gain.setTargetAtTime(next, context.currentTime, GLIDE_S),
    close() {
      for (const node of [source, level, limiter]) node.disconnect()
    },
  }
}
