import { type Random, seededRandom } from '@/core/testing/seededRandom'

/* Songs whose beats are known to the sample: full bands, played a little off, as people do. */

export const SONG_RATE = 44_100
const TAU = 2 * Math.PI
/** In samples; a note that is cut off clicks. */
const LETTING_GO = 1000

type Tone = (seconds: number, hz: number, random: Random) => number

const noise = (random: Random) => random.between(-1, 1)
const harmonics = (t: number, hz: number, count: number, darkness: number) => {
  let sum = 0
  for (let k = 1; k <= count && k * hz < 9000; k++) sum += Math.sin(TAU * k * hz * t) / k ** darkness
  return sum
}
/** A chord of three, its notes in the octave around the middle C. */
const chord = (t: number, root: number, third: number, count: number, darkness: number) => {
  let sum = 0
  for (const step of [0, third, 7]) {
    const hz = root * 2 ** (step / 12)
    sum += harmonics(t, hz * 2 ** Math.ceil(Math.log2(250 / hz)), count, darkness)
  }
  return sum
}

/** Each with its length in seconds, as a function of the time since it was struck. */
const INSTRUMENTS = {
  kick: [
    0.35,
    (t, _, r) =>
      Math.sin(TAU * (48 * t + 4 * (1 - Math.exp(-t / 0.02)))) * Math.exp(-t / 0.11) + // the skin
      0.3 * noise(r) * Math.exp(-t / 0.004), // the beater
  ],
  snare: [0.3, (t, _, r) => (0.6 * noise(r) + 0.5 * Math.sin(TAU * 190 * t)) * Math.exp(-t / 0.07)],
  hat: [0.06, (t, _, r) => noise(r) * Math.exp(-t / 0.025)],
  cymbal: [1.2, (t, _, r) => noise(r) * Math.exp(-t / 0.4)],
  bass: [0.4, (t, hz) => harmonics(t, hz, 7, 1.4) * Math.min(1, t / 0.004) * Math.exp(-t / 0.18)],
  deep: [1.6, (t, hz) => harmonics(t, hz, 3, 2) * Math.min(1, t / 0.004) * Math.exp(-t / 0.45)],
  piano: [1.4, (t, hz) => chord(t, hz, 4, 9, 1.5) * Math.exp(-t / 0.5)],
  sadPiano: [1.4, (t, hz) => chord(t, hz, 3, 9, 1.5) * Math.exp(-t / 0.5)],
  strings: [2, (t, hz) => chord(t, hz, 4, 12, 1.2) * Math.min(1, t / 0.2)],
  brass: [0.3, (t, hz) => chord(t, hz, 4, 14, 1.1) * Math.exp(-t / 0.12)],
  guitar: [
    0.5,
    (t, hz) => Math.tanh(3 * (harmonics(t, 2 * hz, 80, 0.7) + harmonics(t, 3 * hz, 50, 0.7))) * Math.exp(-t / 0.25),
  ],
} satisfies Record<string, readonly [number, Tone]>

type Instrument = keyof typeof INSTRUMENTS

interface Score {
  meter: 3 | 4
  /** One bar in equal steps: "." is a rest, a digit or letter the note in half-tones above the root. */
  bar: Partial<Record<Instrument, readonly [gain: number, steps: string]>>
  /** The roots of the bars. */
  roots?: readonly number[]
}

export const SCORES = {
  house: {
    meter: 4,
    bar: {
      kick: [1, '0...0...0...0...'],
      snare: [0.35, '....0.......0...'],
      hat: [0.08, '..0...0...0...0.'],
      bass: [0.35, '..0...0...0...3.'],
      piano: [0.05, '0.....0.....0...'],
    },
  },
  march: {
    meter: 4,
    bar: {
      kick: [0.8, '0.......0.......'],
      snare: [0.45, '....0.......0.00'],
      bass: [0.35, '0...7...0...7...'],
      brass: [0.08, '..0...0...0...0.'],
      cymbal: [0.04, '0...............'],
    },
  },
  waltz: {
    meter: 3,
    bar: {
      deep: [0.45, '0.....'],
      bass: [0.55, '0.....'],
      piano: [0.11, '..0.0.'],
      strings: [0.03, '0.....'],
      hat: [0.02, '..0.0.'],
    },
  },
  ballad: {
    meter: 4,
    bar: {
      kick: [0.7, '0.....0.0.......'],
      snare: [0.4, '....0.......0...'],
      hat: [0.04, '0.0.0.0.0.0.0.0.'],
      bass: [0.3, '0.......0.......'],
      piano: [0.12, '0...0...0...0...'],
    },
  },
  shuffle: {
    meter: 4,
    bar: {
      kick: [0.8, '0.....0.....'],
      snare: [0.45, '...0.....0..'],
      hat: [0.07, '0.00.00.00.0'],
      bass: [0.35, '0..4..7..9..'],
      piano: [0.07, '0.00.00.00.0'],
    },
  },
  rock: {
    meter: 4,
    bar: {
      kick: [0.9, '0.....0.0.......'],
      snare: [0.6, '....0.......0...'],
      hat: [0.35, '0.0.0.0.0.0.0.0.'],
      bass: [0.25, '0.0.0.0.0.0.0.0.'],
      guitar: [0.2, '0.0.0.0.0.0.0.0.'],
    },
  },
  metal: {
    meter: 4,
    bar: {
      kick: [0.7, '0000000000000000'],
      snare: [0.6, '....0.......0...'],
      cymbal: [0.3, '0...0...0...0...'],
      guitar: [0.3, '0000000000000000'],
    },
  },
  rap: {
    meter: 4,
    bar: {
      kick: [0.9, '0......00.......'],
      snare: [0.5, '....0.......0...'],
      hat: [0.12, '0.0.0.0.0.0.0.0.'],
      deep: [0.6, '0.......0.......'],
      piano: [0.04, '0...............'],
    },
  },
  salsa: {
    meter: 4,
    bar: {
      hat: [0.12, '0..0..0...0.0...'],
      snare: [0.2, '......00......00'],
      bass: [0.4, '......0.....7...'],
      piano: [0.1, '0.00.0.00.0.0.0.'],
    },
  },
  /** Slow and alone, in A minor. */
  lament: {
    meter: 4,
    bar: { sadPiano: [0.25, '0.......0.......'], bass: [0.12, '0...............'] },
    roots: [0, 0, 5, 0],
  },
} satisfies Record<string, Score>

export interface Song {
  kind: keyof typeof SCORES
  bpm: number
  /** Heard from this beat on. */
  from: number
  seconds: number
  /** Noise beside the music, in dB. */
  noise?: number
  seed?: number
}

/** What a small hall gives back. */
function addHall(samples: Float32Array): void {
  for (const [delay, back] of [
    [1423, 0.22],
    [2339, 0.18],
    [4127, 0.13],
  ] as const)
    for (let at = delay; at < samples.length; at++) samples[at]! += samples[at - delay]! * back
}

const struck = new Map<string, Float32Array>()

/** Each note is made once. */
function strike(name: Instrument, halfTone: number): Float32Array {
  const key = `${name} ${halfTone}`
  const [seconds, tone]: readonly [number, Tone] = INSTRUMENTS[name]
  const known = struck.get(key)
  if (known) return known
  const random = seededRandom(halfTone + 1)
  const hz = 55 * 2 ** (halfTone / 12)
  const samples = Float32Array.from({ length: Math.round(seconds * SONG_RATE) }, (_, at) => {
    const t = at / SONG_RATE
    return tone(t, hz, random) * Math.min(1, (5 * (seconds - t)) / seconds)
  })
  if (name === 'hat' || name === 'cymbal')
    // metal has no bass
    for (let pass = 0; pass < 2; pass++)
      for (let at = samples.length - 1; at > 0; at--) samples[at]! -= samples[at - 1]!
  struck.set(key, samples)
  return samples
}

export function playSong({ kind, bpm, from, seconds, noise: hiss, seed = 1 }: Song): Float32Array<ArrayBuffer> {
  const random = seededRandom(seed)
  const { meter, bar, roots = [0, 8, 3, 10] }: Score = SCORES[kind]
  const samples = new Float32Array(seconds * SONG_RATE)
  const beat = 60 / bpm
  const bars = Math.ceil((from + seconds / beat) / meter)
  for (const [name, [gain, steps]] of Object.entries(bar) as [Instrument, readonly [number, string]][])
    for (let at = 0; at < bars * steps.length; at++) {
      const note = steps[at % steps.length]!
      if (note === '.') continue
      const late = random.between(0.003, 0.01) * (random.next() < 0.5 ? -1 : 1)
      const begin = Math.round((((at / steps.length) * meter - from) * beat + late) * SONG_RATE)
      const root = name === 'hat' || name === 'kick' ? 0 : roots[Math.floor(at / steps.length) % roots.length]!
      const sound = strike(name, root + Number.parseInt(note, 36))
      const volume = gain * random.between(0.85, 1)
      let rests = 1
      while (steps[(at + rests) % steps.length] === '.') rests++
      const held = (rests / steps.length) * meter * beat * SONG_RATE // until the player's next note
      const end = Math.min(sound.length, held, samples.length - begin)
      for (let i = Math.max(0, -begin); i < end; i++)
        samples[begin + i]! += sound[i]! * volume * Math.min(1, (held - i) / LETTING_GO)
    }
  addHall(samples)
  const loudest = samples.reduce((most, x) => Math.max(most, Math.abs(x)), 0)
  const level = hiss === undefined ? 0 : 10 ** (hiss / 20)
  for (let at = 0; at < samples.length; at++)
    samples[at] = (0.8 * samples[at]!) / loudest + (level ? level * noise(random) : 0)
  return samples
}
