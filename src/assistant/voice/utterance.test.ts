import { expect, test } from 'vitest'
import { chunkCutter, VOICE_CHUNK_SAMPLES, voiceResampler } from '@/assistant/voice/resample'
import { levelOf, UtteranceMeter } from '@/assistant/voice/utterance'

/** The kinds of frames at these levels, by their first letters. */
const heard = (meter: UtteranceMeter, levels: readonly number[]) => levels.map((level) => meter.hear(level)[0]).join('')
const times = (count: number, level: number) => Array.from({ length: count }, () => level)

test.each([
  ['silence', times(5, 0), 'qqqqq'],
  ['a word', [0, 0.1, 0.1, 0, 0, 0], 'qfiiil'],
  ['a pause within', [0.1, 0, 0, 0.1, 0, 0, 0], 'fiiiiil'],
  ['a voice that sinks a little', [0.0061, 0.0046, 0.0044, 0.0044, 0.0044], 'fiiil'],
  ['somebody who never stops', times(36, 0.1), `f${'i'.repeat(34)}l`],
  ['a hum below the voice', [...times(60, 0.005), 0.012, 0.02], `${'q'.repeat(61)}f`],
])('finds an utterance in %s', (_what, levels, kinds) => {
  expect(heard(new UtteranceMeter(), levels)).toBe(kinds)
})

test('a loud room becomes the silence, but not somebody who talks on', () => {
  const room = new UtteranceMeter()
  heard(room, times(36, 0.05))
  room.finish(false)
  expect(heard(room, [0.05, 0.06, 0.2])).toBe('qqf')
  const speaker = new UtteranceMeter()
  heard(speaker, times(36, 0.05))
  speaker.finish(true)
  expect(heard(speaker, [0.05])).toBe('f')
})

test('the level is the root of the mean square', () => expect(levelOf(Float32Array.of(3, -4))).toBeCloseTo(12.5 ** 0.5))

test.each([
  [16_000, [1, 2, 3], [1, 2, 3]],
  [48_000, [1, 2, 3, 4, 5, 6, 7], [2, 5]],
  [8000, [1, 2], [1, 1, 2, 2]],
  [24_000, [3, 6, 9], [4, 8]],
])('brings %d Hz to 16,000', (rate, samples, expected) => {
  const taken: number[] = []
  const resample = voiceResampler(rate, (sample) => taken.push(sample))
  for (const sample of samples) resample(Float32Array.of(sample)) // what is half done waits for the next block
  expect(taken.map((sample) => Math.round(sample * 1e6) / 1e6)).toEqual(expected)
})

test('a second at 44,100 Hz gives a second', () => {
  let count = 0
  voiceResampler(44_100, () => count++)(new Float32Array(44_100))
  expect(count).toBe(16_000)
})

test('chunks that nobody takes are dropped, not queued', () => {
  const chunks: Float32Array[] = []
  const cutter = chunkCutter((chunk) => chunks.push(chunk))
  const hear = (value: number) => {
    for (let at = 0; at < VOICE_CHUNK_SAMPLES; at++) cutter.take(value)
  }
  for (const value of [1, 2, 3, 4]) hear(value)
  cutter.received()
  hear(5)
  hear(6)
  expect(chunks.map(([first]) => first)).toEqual([1, 2, 5])
})
