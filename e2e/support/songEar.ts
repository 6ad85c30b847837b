import { expect, type Page } from '@playwright/test'
import { WAV_RATE, wavFile } from './wavFile'

/* Tells which place of a song a page plays at which moment. */

/** Each value lasts for that many samples: the noise then survives whatever the sound goes through. */
const HELD = 8
const VALUES_PER_SECOND = WAV_RATE / HELD

/** Noise in which every tenth of a second occurs in one place only. */
function songValues(seconds: number, seed: number): Float32Array {
  let state = seed
  return Float32Array.from({ length: seconds * VALUES_PER_SECOND }, () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0
    return (state / 2 ** 32) * 0.5 - 0.25
  })
}

export interface NoiseSong {
  name: string
  mimeType: string
  buffer: Buffer
  values: Float32Array
}

export function noiseSong(seconds: number, seed = 1, name = `Шум - Песня ${seed}.wav`): NoiseSong {
  const values = songValues(seconds, seed)
  const samples = Float32Array.from({ length: values.length * HELD }, (_, at) => values[Math.floor(at / HELD)]!)
  return { name, mimeType: 'audio/wav', buffer: wavFile(samples), values }
}

interface Heard {
  /** The last of them is heard at `at`, in ms of the machine's clock. */
  samples: number[]
  rate: number
  at: number
}

declare global {
  interface Window {
    hear(): Heard | null
    /** Whether one of its sound engines sleeps. */
    isSoundResting(): boolean
  }
}

/** Before the page opens. `aheadMs`: its clocks are set that much too late. */
export async function giveSongEar(page: Page, aheadMs = 0): Promise<void> {
  await page.addInitScript((ahead) => {
    const origin = performance.timeOrigin
    if (ahead) {
      const { now } = Date
      Date.now = () => now() + ahead
      Object.defineProperty(performance, 'timeOrigin', { value: origin + ahead })
    }
    const ears = new Map<BaseAudioContext, AnalyserNode>()
    const connect = Reflect.get(AudioNode.prototype, 'connect') as (...target: unknown[]) => unknown
    AudioNode.prototype.connect = function (this: AudioNode, ...target: unknown[]) {
      const { context } = this
      if (target[0] === context.destination && context instanceof AudioContext) {
        const ear = ears.get(context) ?? new AnalyserNode(context, { fftSize: 32_768 })
        ears.set(context, ear)
        Reflect.apply(connect, this, [ear])
      }
      return Reflect.apply(connect, this, target) as AudioNode
    } as typeof AudioNode.prototype.connect

    function listen(context: AudioContext, ear: AnalyserNode): Heard {
      const samples = new Float32Array(ear.fftSize)
      let end: number
      do {
        end = context.currentTime
        ear.getFloatTimeDomainData(samples)
      } while (end !== context.currentTime)
      const { contextTime = 0, performanceTime = 0 } = context.getOutputTimestamp()
      const at = origin + performanceTime + (end - contextTime) * 1000
      return { samples: [...samples.subarray(-8192)], rate: context.sampleRate, at }
    }
    window.isSoundResting = () => [...ears.keys()].some(({ state }) => state === 'suspended')
    window.hear = () => {
      const heard = [...ears].map(([context, ear]) => listen(context as AudioContext, ear))
      return heard.find(({ samples }) => samples.some((sample) => Math.abs(sample) > 0.001)) ?? null
    }
  }, aheadMs)
}

/** How well the song, from one of its values on, agrees with what was heard; 1 is perfect. */
function agreement(heard: Float32Array, song: Float32Array, from: number): number {
  let product = 0
  let songPower = 0
  let heardPower = 0
  for (let at = 0; at < heard.length; at++) {
    const [a, b] = [heard[at]!, song[from + at]!]
    product += a * b
    heardPower += a * a
    songPower += b * b
  }
  return product / Math.sqrt(heardPower * songPower || 1)
}

const COMPARED = 256
const SIGNS = 16

/** Which values are above zero, as one number. */
function signsAt(values: Float32Array, from: number): number {
  let signs = 0
  for (let at = from; at < from + SIGNS; at++) signs = signs * 2 + (values[at]! > 0 ? 1 : 0)
  return signs
}

const indexes = new WeakMap<NoiseSong, Map<number, number[]>>()

/** Where in the song each row of signs stands. */
function indexOf(song: NoiseSong): Map<number, number[]> {
  const known = indexes.get(song)
  if (known) return known
  const index = new Map<number, number[]>()
  for (let from = 0; from + SIGNS <= song.values.length; from++) {
    const signs = signsAt(song.values, from)
    const places = index.get(signs)
    if (places) places.push(from)
    else index.set(signs, [from])
  }
  indexes.set(song, index)
  return index
}

/** Which ms of the song the last sample is; null when it is another song, or silence. */
function placeOf({ samples, rate }: Heard, song: NoiseSong): number | null {
  const index = indexOf(song)
  const step = rate / VALUES_PER_SECOND
  let best = { quality: 0.8, place: null as number | null }
  for (let phase = 0; phase < step; phase++) {
    const first = samples.length - 1 - phase - (COMPARED - 1) * step
    const heard = Float32Array.from({ length: COMPARED }, (_, at) => samples[Math.round(first + at * step)]!)
    // One value near zero can have the wrong sign, but hardly one in each row.
    for (let row = 0; row + SIGNS <= COMPARED; row += SIGNS)
      for (const found of index.get(signsAt(heard, row)) ?? []) {
        const from = found - row
        if (from < 0 || from + COMPARED > song.values.length) continue
        const quality = agreement(heard, song.values, from)
        if (quality <= best.quality) continue
        best = { quality, place: ((from + COMPARED - 0.5) / VALUES_PER_SECOND) * 1000 + (phase / rate) * 1000 }
      }
  }
  return best.place
}

/** When the song's beginning was heard, or would have been, in ms of the machine's clock; null when it isn't heard. */
export async function songStart(page: Page, song: NoiseSong): Promise<number | null> {
  const heard = await page.evaluate(() => window.hear())
  const place = heard && placeOf(heard, song)
  return place === null ? null : heard!.at - place
}

/** By how many ms the pages are apart; null while one of them doesn't play the song. */
export async function apart(pages: readonly Page[], song: NoiseSong): Promise<number | null> {
  const starts = await Promise.all(pages.map((page) => songStart(page, song)))
  return starts.includes(null) ? null : Math.max(...(starts as number[])) - Math.min(...(starts as number[]))
}

export const expectTogether = (pages: readonly Page[], song: NoiseSong, atMost = 100, timeout = 30_000) =>
  expect
    .poll(async () => (await apart(pages, song)) ?? Infinity, { message: 'pages are apart by', timeout })
    .toBeLessThan(atMost)
