import { soonest, soundContext } from '@/core/notify/soundContext'

/** Sounds made on the spot, for where no sound file can play. All are silent on a page without an audio engine. */

/** Gains move exponentially, so they can't begin or end at nothing. */
const SILENCE = 0.0001

/** A gain that swells to a level and is gone at the end. Times are in seconds of the context's clock. */
function swell(output: AudioContext, to: AudioNode, level: number, start: number, rise: number, end: number): GainNode {
  const node = output.createGain()
  node.gain.setValueAtTime(SILENCE, start)
  node.gain.exponentialRampToValueAtTime(Math.max(SILENCE, level), start + rise)
  node.gain.exponentialRampToValueAtTime(SILENCE, end)
  node.connect(to)
  return node
}

function tone(output: AudioContext, to: AudioNode, type: OscillatorType, start: number, stop: number): AudioParam {
  const oscillator = output.createOscillator()
  oscillator.type = type
  oscillator.connect(to)
  oscillator.start(start)
  oscillator.stop(stop)
  return oscillator.frequency
}

/** Runs a sound from now on; a refusal of the audio engine is a silence. */
function play(sound: (output: AudioContext, now: number) => void): void {
  const output = soundContext()
  if (!output) return
  try {
    sound(output, soonest(output))
  } catch {
    // The engine was closed meanwhile.
  }
}

export const synthMessageChime = (volume: number): void =>
  play((output, now) => {
    const master = swell(output, output.destination, 0.22 * volume, now, 0.02, now + 0.38)
    for (const [pitch, at, length] of [
      [880, 0, 0.12],
      [1174.66, 0.1, 0.18],
    ] as const) {
      const [start, end] = [now + at, now + at + length]
      const note = swell(output, master, 0.9, start, 0.015, end)
      tone(output, note, 'sine', start, end + 0.02).setValueAtTime(pitch, start)
    }
  })

export const synthCallTone = (volume: number): void =>
  play((output, now) => {
    const gain = swell(output, output.destination, 0.18 * volume, now, 0.02, now + 0.45)
    const pitch = tone(output, gain, 'triangle', now, now + 0.5)
    pitch.setValueAtTime(520, now)
    pitch.setValueAtTime(660, now + 0.15)
  })

/** The click of a radio whose button was let go. */
export const synthRadioBlip = (level: number): void =>
  play((output, now) => {
    const gain = swell(output, output.destination, 0.12 * level, now, 0.005, now + 0.07)
    const pitch = tone(output, gain, 'square', now, now + 0.08)
    pitch.setValueAtTime(1400, now)
    pitch.exponentialRampToValueAtTime(700, now + 0.06)
  })
