import fc from 'fast-check'
import { expect, test } from 'vitest'
import { seededRandom } from '@/core/testing/seededRandom'
import { tries } from '@/core/testing/tries'
import { fingerprintOf, RECOGNITION_SAMPLE_RATE as RATE } from '@/music/recognition/fingerprint'
import { FingerprintIndex } from '@/music/recognition/fingerprintIndex'
import { isUsableReference, type ReferenceFingerprintRecord } from '@/music/recognition/references'
import { SoundWindows } from '@/music/recognition/soundWindows'

const INPUT_RATE = 48_000

/** Two voices that change their notes four times a second. */
function melody(seed: number, seconds: number, rate = INPUT_RATE): Float32Array {
  const random = seededRandom(seed)
  const notes = Array.from({ length: seconds * 4 }, () => [random.between(200, 900), random.between(1000, 3000)])
  return Float32Array.from({ length: seconds * rate }, (_, at) => {
    const [low, high] = notes[Math.floor((at / rate) * 4)]!
    const turn = (2 * Math.PI * at) / rate
    return 0.3 * Math.sin(low! * turn) + 0.2 * Math.sin(high! * turn)
  })
}

/** What the capture hands out while a sound plays. */
function windowsOf(sound: Float32Array): Float32Array[] {
  const windows: Float32Array[] = []
  const capture = new SoundWindows(RATE, INPUT_RATE, (window) => windows.push(window))
  for (let at = 0; at < sound.length; at += 128) capture.push(sound.subarray(at, at + 128))
  return windows
}

test('a song is found by any seven seconds of it, and where they stand', () => {
  const index = new FingerprintIndex()
  for (const seed of [1, 2, 3]) index.set(`song ${seed}`, fingerprintOf(melody(seed, 40, RATE)))
  const noise = seededRandom(9)
  const heard = melody(2, 40).subarray(13 * INPUT_RATE)
  const windows = windowsOf(heard.map((sample) => sample * 0.4 + noise.between(-0.02, 0.02)))
  expect(windows).toHaveLength(7) // after 7 s, then every 3
  const matches = windows.map((window) => index.match(fingerprintOf(window)))
  expect(matches.map((match) => match?.id)).toEqual(windows.map(() => 'song 2'))
  for (const [at, match] of matches.entries()) expect(match!.offsetSeconds).toBeCloseTo(13 + 3 * at, 0)

  const strange = windowsOf(melody(4, 8)).map((window) => index.match(fingerprintOf(window)))
  expect(strange).toEqual([null])
  expect(fingerprintOf(new Float32Array(7 * RATE)).values).toEqual([])
})

test('of two songs that sound the same, the later one is told', () => {
  const index = new FingerprintIndex()
  const fingerprint = fingerprintOf(melody(1, 20, RATE))
  index.set('first', fingerprint)
  index.set('second', fingerprint)
  expect(index.match(fingerprintOf(melody(1, 7, RATE)))?.id).toBe('second')
  index.delete('second')
  expect(index.match(fingerprintOf(melody(1, 7, RATE)))).toBeNull()
})

test('hostile records of songs are left out, or match like others', () => {
  const sample = fingerprintOf(melody(1, 7, RATE))
  const values = fc.oneof(
    fc.anything(),
    fc.array(fc.oneof(fc.constantFrom(...sample.values), fc.integer(), fc.double())),
  )
  const text = fc.oneof(fc.string(), fc.anything())
  const record = fc.record({
    id: text,
    title: text,
    artist: text,
    genre: text,
    fingerprint: fc.oneof(fc.anything(), fc.record({ version: fc.constantFrom(1, 2), durationSeconds: text, values })),
  })
  const damaged = fc.property(fc.array(record), (records) => {
    const index = new FingerprintIndex()
    const usable = (records as ReferenceFingerprintRecord[]).filter(isUsableReference)
    for (const { id, fingerprint } of usable) index.set(id, fingerprint)
    index.set('whole', fingerprintOf(melody(1, 7, RATE)))
    expect(index.match(sample)).toMatchObject({ id: 'whole', offsetSeconds: 0 })
    for (const { title, artist, genre = '' } of usable) expect(`${title}${artist}${genre}`).toBe(title + artist + genre)
  })
  fc.assert(damaged, tries(100))
})
