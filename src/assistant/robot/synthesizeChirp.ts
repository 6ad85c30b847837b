import { type ChirpVoice, chirpVoices } from '@/assistant/robot/chirpVoices'

export type ChirpMode = 'preview' | 'hello' | 'reply'

export interface Chirp {
  stop: () => void
}

/** Times in seconds from the chirp's beginning. */
const CLICKS = [
  { at: 0, length: 0.072, filter: 'bandpass', frequency: 4900, peak: 0.19 },
  { at: 0.082, length: 0.035, filter: 'lowpass', frequency: 900, peak: 0.33 },
] as const
const TONE_AT = 0.095
const REPLY_SHARE = 0.57
const CURVE_POINTS = 192

/** The same noise each time. */
function noise(context: BaseAudioContext, seconds: number): AudioBuffer {
  const buffer = context.createBuffer(1, Math.ceil(context.sampleRate * seconds), context.sampleRate)
  let state = 2718
  buffer.copyToChannel(
    Float32Array.from({ length: buffer.length }, () => {
      state = (state * 1_664_525 + 1_013_904_223) % 2 ** 32
      return (state / 4_294_967_295) * 2 - 1
    }),
    0,
  )
  return buffer
}

/** How loud a harmonic is while the tone goes by. */
function loudnessCurve(amplitude: number, seconds: number, pulse: number): Float32Array<ArrayBuffer> {
  return Float32Array.from({ length: CURVE_POINTS }, (_, place) => {
    const x = place / (CURVE_POINTS - 1)
    const swell = pulse > 0 ? 0.86 + 0.14 * Math.cos(2 * Math.PI * x * seconds * pulse) : 1
    return amplitude * Math.min(1, x / 0.065) * (1 - x) ** 0.7 * swell
  })
}

const harmonicsOf = ({ brightness }: ChirpVoice) => [0.65, 0.19, 0.034 + 0.042 * brightness, 0.008 + 0.023 * brightness]

/** Sings one of the assistant's short sounds: two clicks, then a gliding tone. An unknown voice is the soft one. */
export function synthesizeChirp(
  context: BaseAudioContext,
  voiceId: string,
  volume: number,
  mode: ChirpMode,
  start: number,
): Chirp {
  const voice = Object.hasOwn(chirpVoices, voiceId)
    ? chirpVoices[voiceId as keyof typeof chirpVoices]
    : chirpVoices.soft
  const length = voice.duration * (mode === 'reply' ? REPLY_SHARE : 1)
  const toneStart = start + TONE_AT
  // The browser refuses whatever is set before a curve has ended, so this sum must be the curve's own.
  const toneEnd = toneStart + length

  const sources: AudioScheduledSourceNode[] = []
  const nodes: AudioNode[] = []
  const keep = <T extends AudioNode>(node: T): T => {
    nodes.push(node)
    return node
  }
  const play = (source: AudioScheduledSourceNode, from: number, to: number) => {
    sources.push(keep(source))
    source.start(from)
    source.stop(to)
  }

  const master = keep(context.createGain())
  master.gain.value = Number.isFinite(volume) ? Math.min(1, Math.max(0, volume)) * 0.29 : 0
  master.connect(context.destination)

  for (const { at, length: seconds, filter: type, frequency, peak } of CLICKS) {
    const from = start + at
    const source = context.createBufferSource()
    source.buffer = noise(context, seconds)
    const filter = keep(context.createBiquadFilter())
    filter.type = type
    filter.frequency.value = frequency
    filter.Q.value = 0.7
    const click = keep(context.createGain())
    const { gain } = click
    gain.setValueAtTime(0, from)
    gain.linearRampToValueAtTime(peak, from + 0.2 * seconds)
    gain.exponentialRampToValueAtTime(0.00001, from + 0.95 * seconds)
    gain.setValueAtTime(0, from + seconds)
    source.connect(filter).connect(click).connect(master)
    play(source, from, from + seconds)
  }

  const vibrato = context.createOscillator()
  vibrato.frequency.value = voice.vibrato
  const depth = keep(context.createGain())
  depth.gain.setValueAtTime(0, toneStart)
  depth.gain.linearRampToValueAtTime(voice.depth, toneStart + 0.35 * length)
  vibrato.connect(depth)
  play(vibrato, toneStart, toneEnd + 0.02)

  let stopped = false
  const stop = () => {
    if (stopped) return
    stopped = true
    master.gain.cancelScheduledValues(0)
    master.gain.value = 0
    for (const source of sources) {
      source.onended = null
      try {
        source.stop()
      } catch {
        // It ended already.
      }
    }
    for (const node of nodes) node.disconnect()
  }

  for (const [place, amplitude] of harmonicsOf(voice).entries()) {
    const tone = context.createOscillator()
    for (const [step, [position, ratio]] of voice.pitch.entries()) {
      const frequency = voice.root * ratio * (place + 1)
      const time = toneStart + position * length
      if (step === 0) tone.frequency.setValueAtTime(frequency, time)
      else tone.frequency.exponentialRampToValueAtTime(frequency, time)
    }
    depth.connect(tone.detune)
    const loudness = keep(context.createGain())
    loudness.gain.setValueAtTime(0, start)
    loudness.gain.setValueCurveAtTime(loudnessCurve(amplitude, length, voice.pulse), toneStart, length)
    loudness.gain.setValueAtTime(0, toneEnd)
    tone.connect(loudness).connect(master)
    play(tone, toneStart, toneEnd + 0.025)
    tone.onended = stop
  }
  return { stop }
}
