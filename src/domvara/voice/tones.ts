/*
 * Plays short signal tones, made on the spot from oscillators and not from sound files. Each part
 * of a tone gets its own oscillator and gain, scheduled ahead on the clock of the shared audio
 * context.
 */
import { soonest, soundContext } from '@/core/notify/soundContext'

/** Of each part: frequency, when it begins and how long it lasts, in Hz and seconds. */
const SHUTTLE_TONES = {
  join: [
    [660, 0, 0.09],
    [880, 0.09, 0.12],
  ],
  leave: [
    [660, 0, 0.09],
    [440, 0.09, 0.14],
  ],
  ptt: [[1200, 0, 0.04]],
  ring: [
    [880, 0, 0.18],
    [660, 0.22, 0.18],
    [880, 0.44, 0.18],
    [660, 0.66, 0.18],
  ],
  message: [[990, 0, 0.07]],
} as const satisfies Record<string, readonly (readonly [number, number, number])[]>

/**
 * Seconds of fade-in; a tone that starts at full loudness would click.
 */
const RISE = 0.01

const shuttleAudioContext = (): AudioContext | null => soundContext()
export const warmAudio = (): void => void soundContext()

export function playShuttleTone(name: keyof typeof SHUTTLE_TONES, gain = 0.12): void {
  const context = shuttleAudioContext()
  // While the context is missing or suspended the tone is dropped, not kept for later.
  if (context?.state !== 'running') return
  const start = soonest(context) + RISE
  for (const [frequency, offset, length] of SHUTTLE_TONES[name]) {
    const begin = start + offset
    const loudness = new GainNode(context, { gain: 0 })
    // Pins the zero at the beginning, for a ramp starts from the event before it. A "ptt" part
    // then rises for 0.01 s and falls until 0.04 s.
    loudness.gain.setValueAtTime(0, begin)
    loudness.gain.linearRampToValueAtTime(gain, begin + RISE)
    loudness.gain.linearRampToValueAtTime(0, begin + length)
    const tone = new OscillatorNode(context, { frequency })
    tone.connect(loudness).connect(context.destination)
    tone.start(begin)
    // Stops 0.02 s after the fade has reached zero, so the cut isn't heard.
    tone.stop(begin + length + 0.02)
  }
}
