/*
 * Tests the calculating parts of the ear with made-up input: features from byte spectra, pitch
 * classes from decibels, the key from twelve weights and the gain from level and peak. They are
 * plain functions, so no audio context is needed and nothing is carried from one test to the next.
 * The bins are as wide as 4096 samples at 44.1 kHz make them, about 10.8 Hz.
 */
import { describe, expect, it } from 'vitest'
import { nextAnalysisGain } from '@/dancer/ear/analysisGain'
import { readChroma } from '@/dancer/ear/chroma'
import { detectKey } from '@/dancer/ear/musicalKey'
import { readSpectralFeatures } from '@/dancer/ear/spectralFeatures'

const WIDTH = 44_100 / 4096
/**
 * Asks `level` for a byte at the frequency of each bin, so a test can describe a spectrum in Hz.
 */
const bytes = (level: (hz: number) => number) => Uint8Array.from({ length: 2048 }, (_, bin) => level(bin * WIDTH))
const features = (now: Uint8Array, before: Uint8Array | null = null, level = 0.1, peak = 0.3) =>
  readSpectralFeatures(now, before, new Float32Array(2048), WIDTH, level, peak)

describe('one spectrum', () => {
  it('tells nothing of silence', () => {
    const { character, flux, spectralEntropy } = features(bytes(() => 0))
    // The crest comes from level and peak, which are 0.1 and 0.3 here even with an empty spectrum,
    // so it is looked at separately.
    const { transientCrest, ...rest } = character
    expect(Object.values(rest).every((value) => value === 0)).toBe(true)
    expect([flux, spectralEntropy]).toEqual([0, undefined])
    expect(transientCrest).toBeGreaterThan(0)
  })

  it('hears what begins, and where', () => {
    const quiet = bytes(() => 60)
    const bassDrum = bytes((hz) => (hz < 200 ? 200 : 60))
    const cymbal = bytes((hz) => (hz > 3600 ? 200 : 60))
    expect(features(bassDrum).flux).toBe(0) // nothing to compare with
    expect(features(quiet, quiet).flux).toBe(0)
    // Only what grows louder counts as a beginning; the same two spectra the other way round give
    // a flux.
    expect(features(quiet, bassDrum).flux).toBe(0) // it ends
    const { flux, onsets } = features(bassDrum, quiet)
    expect(flux).toBeGreaterThan(0.2)
    expect(onsets?.bass).toBeGreaterThan(0.4)
    expect(onsets?.treble).toBe(0)
    // A rise above 3600 Hz alone reaches neither the flux nor the two lower ranges.
    expect(features(cymbal, quiet)).toMatchObject({ flux: 0, onsets: { bass: 0, mid: 0 } })
  })

  it.each([
    ['a low tone', (hz: number) => (Math.abs(hz - 60) < 12 ? 250 : 0), { subBass: 1, bass: 1, treble: 0 }],
    ['noise', () => 200, { spectralFlatness: 1 }],
  ])('knows %s', (_, level, expected) => {
    const { character } = features(bytes(level))
    for (const [name, value] of Object.entries(expected))
      expect(character[name as keyof typeof character]).toBeCloseTo(value, 1)
  })

  it('finds a sine calm and a click sharp', () => {
    const crest = (peak: number) =>
      features(
        bytes(() => 100),
        null,
        0.1,
        peak,
      ).character.transientCrest
    // The peak of a sine is √2 times its root mean square, which is the zero of this scale; nine
    // times is already its upper end.
    expect(crest(0.1 * Math.SQRT2)).toBeCloseTo(0)
    expect(crest(0.9)).toBe(1)
  })
})

describe('notes', () => {
  // Around each tone the decibels form a parabola with its top at -40, so `readChroma` can find a
  // tone that lies between two bins: 440 Hz is at bin 40.87.
  const peakAt = (...tones: number[]) =>
    Float32Array.from({ length: 2048 }, (_, bin) =>
      Math.max(...tones.map((hz) => -40 - 8 * Math.min(6, Math.abs(bin - hz / WIDTH)) ** 2)),
    )
  it('finds the pitch class of a tone', () => {
    const a = readChroma(peakAt(440), WIDTH)
    // 440 Hz is pitch 69, and 69 % 12 = 9, the A when counting from C.
    expect(a?.[9]).toBeCloseTo(1)
    // -90 dB lies below the -84 from which a note is looked for.
    expect(readChroma(new Float32Array(2048).fill(-90), WIDTH)).toBeUndefined()
    expect(readChroma(new Float32Array(2048).fill(-Infinity), WIDTH)).toBeUndefined()
  })

  const profile = (notes: Record<number, number>) => Array.from({ length: 12 }, (_, at) => notes[at] ?? 0)
  // One tone fails because 0.8 is more than 0.6 of the sum. In noise all twelve notes pass the
  // 0.08, but a flat profile resembles no key. Nothing at all fails at the smallest sum of 0.15.
  it.each([
    ['A minor', profile({ 9: 0.35, 0: 0.25, 4: 0.25, 2: 0.08, 7: 0.07 }), { harmonic: true, minor: true }],
    ['C major', profile({ 0: 0.35, 4: 0.25, 7: 0.25, 5: 0.08, 2: 0.07 }), { harmonic: true, minor: false }],
    ['one tone', profile({ 9: 0.8, 0: 0.1, 4: 0.1 }), { harmonic: false, minor: false }],
    [
      'noise',
      profile(Object.fromEntries([...Array(12).keys()].map((at) => [at, 1 / 12]))),
      { harmonic: false, minor: false },
    ],
    ['nothing', profile({}), { harmonic: false, minor: false }],
  ])('knows the key of %s', (_, chroma, expected) => expect(detectKey(chroma)).toEqual(expected))
})

describe('the gain', () => {
  /** What the gain becomes within ten seconds of a steady sound. */
  const settle = (raw: number, crest: number, gain = 1) => {
    // 600 steps of 16 ms are 9.6 s. Level and peak are multiplied by the gain because the analyser
    // hears what comes out of it.
    for (let at = 0; at < 600; at++) gain = nextAnalysisGain(gain, raw * gain, raw * gain * crest, 16)
    return gain
  }
  // The quiet song is raised to a level of 0.02, so 0.02 / 0.01 = 2; the loud one is lowered to
  // 0.16, so 0.16 / 0.2 = 0.8. At 0.05 × 1.5 = 0.075 nothing has to change. Silence returns to 1,
  // while the whisper, just above silence, would need 40 and stops at the limit of 12.
  it.each([
    ['a quiet song', 0.01, 2, 1, 2],
    ['a loud song', 0.2, 2, 1, 0.8],
    ['one that is just right', 0.05, 2, 1.5, 1.5],
    ['silence', 0, 0, 9, 1],
    ['a whisper', 0.0005, 2, 1, 12],
  ])('evens out %s', (_, raw, crest, from, to) => expect(settle(raw, crest, from)).toBeCloseTo(to, 1))

  it('is always a number', () => {
    // Each argument gets the odd values in turn; one that isn't finite and positive is replaced,
    // and the result stays between the limits.
    for (const odd of [NaN, Infinity, -Infinity, -1, 0])
      for (const gain of [
        nextAnalysisGain(odd, 0.1, 0.1, 16),
        nextAnalysisGain(1, odd, odd, 16),
        nextAnalysisGain(1, 0.1, 0.1, odd),
      ])
        expect(gain).toSatisfy((value: number) => value >= 0.22 && value <= 12)
  })
})
