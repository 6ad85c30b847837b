/*
 * Plays made-up clicks to a `RhythmClock` and checks the tempo, bars and drum patterns it reports.
 * The clock keeps its state between calls of `play`, so a test can continue a song by starting
 * where the last call stopped. Updates with null stand for time that passes without a sound
 * reading.
 */
import { describe, expect, it } from 'vitest'
import type { DanceAudioFrame } from '@/dancer/ear/danceFrame'
import { RhythmClock } from '@/dancer/rhythm/rhythmClock'

const SILENT = { bass: 0, mid: 0, treble: 0, vocal: 0 }

/**
 * `strength` becomes the flux of the frame; a band that is left out is 0.
 */
interface Click {
  strength: number
  bass?: number
  mid?: number
}

/** A hundred frames a second; the n-th click comes at n times `every`. */
function play(clock: RhythmClock, from: number, until: number, every: number, click: (at: number) => Click | null) {
  // `until` itself is not played, so the next call can start there without repeating a frame.
  // Start and spacing have to be multiples of 10, or clicks fall between the frames.
  for (let now = from; now < until; now += 10) {
    const hit = now % every === 0 ? click(now / every) : null
    const { strength = 0, bass = 0, mid = 0 } = hit ?? {}
    const frame: DanceAudioFrame = {
      sourceRevision: 1,
      level: 0.1,
      flux: strength,
      onsets: { bass, mid, treble: 0 },
      character: SILENT,
    }
    clock.update(now, frame)
  }
  return clock.rhythm
}

describe('clicks', () => {
  it('gets surer with each beat', () => {
    const clock = new RhythmClock()
    expect(clock.rhythm).toMatchObject({ bpm: 120, regularity: 0, meter: 4, meterConfidence: 0, beatInMeasure: 0 })
    // Each stop lies 10 ms after a click, so that click is the last frame heard. Each round starts
    // where the one before it stopped.
    const sure = [1010, 1510, 2010, 4010].map(
      (until, at, all) => play(clock, all[at - 1] ?? 0, until, 500, () => ({ strength: 0.2 })).regularity,
    )
    expect(sure.map((value) => value.toFixed(2))).toEqual(['0.50', '0.75', '1.00', '1.00'])
    expect(clock.rhythm.bpm).toBeCloseTo(120)
  })

  it('counts on through beats that are left out, and through silence', () => {
    const clock = new RhythmClock()
    play(clock, 0, 4000, 500, () => ({ strength: 0.2 }))
    // Clicks now come every 1000 ms, on every other beat, and the tempo must stay at 120 and not
    // drop to 60.
    const { bpm, regularity } = play(clock, 4000, 11_010, 1000, () => ({ strength: 0.2 }))
    expect(bpm).toBeCloseTo(120)
    expect(regularity).toBeGreaterThan(0.9)
    const { phase } = clock.update(11_010, null)
    for (let now = 11_010; now <= 12_010; now += 10) clock.update(now, null)
    // A second without frames is two beats at 120 bpm.
    expect(clock.update(12_010, null).phase - phase).toBeCloseTo(2, 1)
    expect(clock.update(11_500, null).phase).toBe(clock.update(12_010, null).phase) // time doesn't run back
  })

  it('finds bars of three', () => {
    const clock = new RhythmClock()
    play(clock, 0, 15_000, 500, (at) => (at % 3 === 1 ? { strength: 0.3, bass: 0.3 } : { strength: 0.12 }))
    expect(clock.rhythm).toMatchObject({ meter: 3 })
    expect(clock.rhythm.meterConfidence).toBeGreaterThan(0.5)
    // Beat 15,000 is click 30, which is the last of its bar; click 31 is a "one". Hence the
    // expected 2, 0, 1.
    const ones = [0, 1, 2].map((beat) => {
      const at = 15_000 + 500 * beat
      play(clock, at, at + 250, 500, (click) => (click % 3 === 1 ? { strength: 0.3, bass: 0.3 } : { strength: 0.12 }))
      // Read half a beat after the click, so that a small error in phase cannot tip the count into
      // a neighbouring beat.
      const { beatInMeasure } = clock.update(at + 250, null)
      play(clock, at + 260, at + 500, 500, () => null)
      return beatInMeasure
    })
    expect(ones).toEqual([2, 0, 1])
  })

  it('tells a bass drum on each beat from a snare on every other', () => {
    const house = play(new RhythmClock(), 0, 10_000, 500, () => ({ strength: 0.2, bass: 0.3, mid: 0.2 }))
    expect(house.fourOnFloor).toBeGreaterThan(0.9)
    expect(house.halfTimeScore).toBe(0)
    // Odd clicks are snares and every fourth click is a bass drum. That leaves a quarter of the
    // beats with bass, few enough not to dampen the half-time score.
    const backbeat = play(new RhythmClock(), 0, 10_000, 500, (at) =>
      at % 2 ? { strength: 0.2, mid: 0.3 } : { strength: 0.2, bass: at % 4 ? 0 : 0.3 },
    )
    expect(backbeat.halfTimeScore).toBeGreaterThan(0.8)
  })

  it('learns another song anew, without a jump', () => {
    const clock = new RhythmClock()
    play(clock, 0, 8000, 400, () => ({ strength: 0.2 }))
    expect(clock.rhythm.bpm).toBeCloseTo(150, 0)
    const { phase } = clock.update(8000, null)
    const next = clock.update(8010, { sourceRevision: 2, level: 0, flux: 0, character: SILENT })
    // The new source clears what was learnt, but the phase goes on at the old speed: 10 ms of a
    // 400 ms beat is 0.025.
    expect(next.phase - phase).toBeCloseTo(0.025, 2)
    expect(clock.rhythm).toMatchObject({ regularity: 0, attackDensity: 0, meterConfidence: 0 })
  })

  it('makes no nonsense of nonsense', () => {
    const clock = new RhythmClock()
    const odd = [NaN, Infinity, -Infinity, 7, -7]
    let turn = 0
    // The sequence is odd but fixed, so a failure can be repeated.
    const value = () => odd[(turn = (turn * 3 + 1) % 1009) % 5]!
    for (let at = 0; at < 500; at++) {
      clock.update(at % 50 === 7 ? value() : at * 16, {
        sourceRevision: 1,
        level: value(),
        flux: value(),
        onsets: { bass: value(), mid: value(), treble: value() },
        character: SILENT,
      })
    }
    expect(Object.values(clock.rhythm).every(Number.isFinite)).toBe(true)
  })
})
