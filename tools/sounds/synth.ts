/** A small additive synthesiser with a hall around it. */

export const SAMPLE_RATE = 44_100

/** What a note sounds like: its partials as [multiple of the pitch, gain, how much faster than the first they fade]. */
export type Timbre = readonly (readonly [ratio: number, gain: number, fading: number])[]

export const TIMBRES = {
  sine: [[1, 1, 1]],
  /** A rounded electronic beep. */
  beep: [
    [1, 1, 1],
    [3, 0.16, 1.4],
    [5, 0.04, 2],
  ],
  /** A small glass bell: its partials aren't multiples. */
  glass: [
    [1, 1, 1],
    [2.76, 0.32, 2.2],
    [5.4, 0.12, 4],
  ],
  /** Soft strings: two voices a little apart, and their octave. */
  pad: [
    [0.997, 0.5, 1],
    [1.003, 0.5, 1],
    [2.001, 0.18, 1.6],
  ],
} satisfies Record<string, Timbre>

/** Times are in seconds, pitches in Hz. */
export interface Note {
  at: number
  pitch: number
  /** Where the pitch glides to, within the time of the attack and the fading. */
  to?: number
  timbre: Timbre
  gain: number
  attack: number
  /** The time in which the level falls to a third. */
  fading: number
}

/** By how much something changes with every sample when it changes this much within the time. */
const perSample = (factor: number, seconds: number) => factor ** (1 / (seconds * SAMPLE_RATE))

function addNote(samples: Float32Array, { at, pitch, to = pitch, timbre, gain, attack, fading }: Note): void {
  const start = Math.round(at * SAMPLE_RATE)
  const rising = attack * SAMPLE_RATE
  const glide = perSample(to / pitch, attack + fading)
  const arrived = start + (attack + fading) * SAMPLE_RATE
  for (const [ratio, share, faster] of timbre) {
    const fade = perSample(Math.exp(-faster), fading)
    let phase = 0
    let step = (2 * Math.PI * pitch * ratio) / SAMPLE_RATE
    let level = gain * share
    for (let i = start; i < samples.length && level > 0.0003; i++) {
      const since = i - start
      const rise = since < rising ? Math.sin((since / rising) * (Math.PI / 2)) ** 2 : 1
      samples[i]! += Math.sin(phase) * level * rise
      phase += step
      if (i < arrived) step *= glide
      if (since >= rising) level *= fade
    }
  }
}

/** Repeats a signal into itself, darker each time. */
function comb(input: Float32Array, delay: number, feedback: number): Float32Array {
  const output = new Float32Array(input.length)
  let dark = 0
  for (let i = delay; i < input.length; i++) {
    dark += (output[i - delay]! - dark) * 0.55
    output[i] = input[i - delay]! + dark * feedback
  }
  return output
}

/** Blurs echoes into a tail without colouring them. */
function diffuse(input: Float32Array, delay: number): Float32Array {
  const output = new Float32Array(input.length)
  for (let i = 0; i < input.length; i++)
    output[i] = (input[i - delay] ?? 0) + 0.6 * ((output[i - delay] ?? 0) - input[i]!)
  return output
}

function hall(dry: Float32Array): Float32Array {
  const echoes = [1557, 1617, 1491, 1422].map((delay) => comb(dry, delay, 0.86))
  const sum = new Float32Array(dry.length)
  for (const echo of echoes) for (let i = 0; i < sum.length; i++) sum[i]! += echo[i]! / 4
  return diffuse(diffuse(sum, 225), 556)
}

export interface Score {
  /** In seconds, with the tail. */
  length: number
  /** The loudest point, from 0 to 1. */
  peak: number
  /** How much of the hall is heard, from 0 to 1. */
  space: number
  notes: readonly Note[]
}

const FADE_OUT = 0.06 * SAMPLE_RATE

export function render({ length, peak, space, notes }: Score): Int16Array {
  const dry = new Float32Array(Math.round(length * SAMPLE_RATE))
  for (const note of notes) addNote(dry, note)
  const wet = hall(dry)
  const mixed = dry.map((sample, i) => (sample + wet[i]! * space) * Math.min(1, (dry.length - i) / FADE_OUT))
  const loudest = mixed.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0)
  return Int16Array.from(mixed, (sample) => Math.round((sample / loudest) * peak * 32_767))
}
