/*
 * Checks the scores of a single moment, then the hold that delays a change, then the classifier
 * that joins both over time. Time passes in steps of 20 ms, so the limits can be counted out. The
 * score cases need no history, but a hold or a classifier carries its state from call to call, so
 * the order of the calls within a test matters.
 */
import { describe, expect, it } from 'vitest'
import type { DanceAudioFrame } from '@/dancer/ear/danceFrame'
import { RhythmClock } from '@/dancer/rhythm/rhythmClock'
import { DanceStyleClassifier } from '@/dancer/style/styleClassifier'
import { StyleHold } from '@/dancer/style/styleHold'
import { scoreDanceStyles, type StyleEvidence, styleProbabilities } from '@/dancer/style/styleScores'
import type { DanceStyle } from '@/music/tags/danceStyle'

const FRESH = new RhythmClock().rhythm
const NOTHING: StyleEvidence = {
  bass: 0,
  mid: 0,
  treble: 0,
  vocal: 0,
  flux: 0,
  attackDensity: 0,
  isMinor: false,
  harmonic: false,
}

describe('scores', () => {
  it('leave groove where nothing speaks for another style', () => {
    const scores = scoreDanceStyles(NOTHING, FRESH)
    // The nine others score 0 and weigh exp(-0.29 / 0.115), about 0.08 each. Beside the 1 of
    // groove that makes 1 / 1.72, or 0.58.
    expect(scores.groove).toBeCloseTo(0.29)
    expect(Object.values(scores).filter((score) => score > 0)).toHaveLength(1)
    expect(styleProbabilities(scores).groove).toBeCloseTo(0.58, 2)
  })

  // The entropy lies inside the window for classical and the flatness below where noise begins, so
  // changing one or two fields is enough to move the answer to minor or flow.
  const calm = {
    ...NOTHING,
    mid: 0.8,
    spectralEntropy: 0.55,
    spectralFlatness: 0.02,
    transientCrest: 0.2,
    harmonic: true,
  }
  // Full steadiness lifts groove to 0.36, which the expected style has to beat in each case.
  const steady = { ...FRESH, regularity: 0.9 }
  it.each<[string, Partial<StyleEvidence>, Partial<typeof FRESH>, DanceStyle | undefined, DanceStyle]>([
    [
      'house',
      { bass: 0.52, mid: 0.35, treble: 0.13 },
      { bpm: 126, fourOnFloor: 1, attackDensity: 4 },
      undefined,
      'electro',
    ],
    ['guitars', { bass: 0.25, mid: 0.4, treble: 0.35 }, { bpm: 130, attackDensity: 4 }, undefined, 'rock'],
    [
      'a wall of guitars',
      { bass: 0.32, mid: 0.35, treble: 0.33, spectralFlatness: 0.5 },
      { bpm: 150, attackDensity: 7 },
      undefined,
      'metal',
    ],
    ['a voice over bass', { bass: 0.6, mid: 0.3, treble: 0.1 }, { bpm: 90, attackDensity: 2 }, undefined, 'rap'],
    [
      'off-beats',
      { bass: 0.3, mid: 0.5, treble: 0.2 },
      { bpm: 180, syncopation: 0.5, attackDensity: 4 },
      undefined,
      'salsa',
    ],
    [
      'bars of three',
      { mid: 0.5, bass: 0.4 },
      { bpm: 110, meter: 3, meterConfidence: 0.8, attackDensity: 2 },
      undefined,
      'waltz',
    ],
    ['a quiet piano', calm, { attackDensity: 1 }, undefined, 'classical'],
    ['a sad piano', { ...calm, isMinor: true, spectralEntropy: 0.9 }, { attackDensity: 1 }, undefined, 'minor'],
    [
      'the same, known as classical',
      { ...calm, isMinor: true, spectralEntropy: 0.9 },
      { attackDensity: 1 },
      'classical',
      'classical',
    ],
    ['a quiet hum', { ...calm, harmonic: false }, { attackDensity: 0 }, undefined, 'flow'],
  ])('hear %s', (_, evidence, rhythm, recognized, style) => {
    // Later spreads win: a case replaces the defaults, and the attack density of its rhythm goes
    // before the 0 in the evidence.
    const scores = scoreDanceStyles({ ...NOTHING, ...evidence }, { ...steady, ...rhythm }, recognized)
    const [best] = Object.entries(scores).toSorted(([, a], [, b]) => b - a)
    expect(best?.[0]).toBe(style)
  })
})

describe('the hold', () => {
  // Hears before it observes, as the classifier does. For a new leader the first step only names
  // the candidate, so 1200 ms count as 1180.
  const lead = (hold: StyleHold, leader: DanceStyle, ms: number, recognized?: DanceStyle) => {
    for (let at = 0; at < ms; at += 20) {
      hold.hear(20)
      hold.observe(leader, recognized, 20)
    }
    return hold.style
  }
  it('changes after a style has led for long enough', () => {
    const hold = new StyleHold()
    expect(lead(hold, 'rock', 1200)).toBe('groove')
    expect(lead(hold, 'rock', 20)).toBe('rock')
    // Salsa has led for its 2200 ms, but only 3700 of the 3800 ms between changes have passed.
    // Five more steps fill them.
    expect(lead(hold, 'salsa', 3700)).toBe('rock') // too soon after the last change
    expect(lead(hold, 'salsa', 100)).toBe('salsa')
    expect(lead(hold, 'groove', 4200)).toBe('salsa')
    expect(lead(hold, 'groove', 20)).toBe('groove')
  })
  it('asks more of a style that the genre speaks against', () => {
    // Rock is kin to metal and needs 1200 ms; salsa is not, and needs 3000.
    expect(lead(new StyleHold(), 'rock', 1300, 'metal')).toBe('rock')
    expect(lead(new StyleHold(), 'salsa', 2900, 'metal')).toBe('groove')
    expect(lead(new StyleHold(), 'salsa', 3100, 'metal')).toBe('salsa')
  })
  it('forgives a short lapse, at double cost', () => {
    const hold = new StyleHold()
    // Of 1020 ms, 1000 count, and 300 ms of groove take away 600. From the 400 left, 780 more
    // reach 1180, one step short. Rock stayed the candidate all along, so no step is spent on
    // naming it again.
    lead(hold, 'rock', 1020)
    lead(hold, 'groove', 300)
    expect(lead(hold, 'rock', 780)).toBe('groove')
    expect(lead(hold, 'rock', 40)).toBe('rock')
  })
})

describe('the classifier', () => {
  const house: DanceAudioFrame = {
    sourceRevision: 1,
    level: 0.1,
    flux: 0.01,
    character: { bass: 0.52, mid: 0.35, treble: 0.13, vocal: 0 },
  }
  const rhythm = { ...FRESH, regularity: 0.9, bpm: 126, fourOnFloor: 1, attackDensity: 4 }
  const hear = (ear: DanceStyleClassifier, from: number, ms: number, frame: DanceAudioFrame | null = house) => {
    let style: DanceStyle = 'groove'
    for (let now = from; now < from + ms; now += 20) style = ear.update(now, frame, rhythm)
    return style
  }

  it('listens for some seconds before it says anything, and silence changes nothing', () => {
    const ear = new DanceStyleClassifier()
    // The first frame adds no time, so 105 frames make 2080 ms, just under the 2100 that scoring
    // needs.
    hear(ear, 0, 2100)
    expect(ear.inspect().probabilities).toBeUndefined()
    expect(hear(ear, 2100, 2000)).toBe('electro')
    expect(hear(ear, 4100, 3000, null)).toBe('electro')
    expect(ear.inspect().probabilities).toBeDefined()
    // Music was last heard at 4080, so the gap is 4920 ms, above the 4400 that clear the evidence.
    hear(ear, 9000, 20) // after a long silence everything is new but the style
    expect(ear.inspect()).toMatchObject({ style: 'electro' })
    expect(ear.inspect().probabilities).toBeUndefined()
    hear(ear, 9020, 3000)
    hear(ear, 12_020, 20, { ...house, sourceRevision: 2 })
    expect(ear.inspect().probabilities).toBeUndefined()
  })

  it('learns nothing from a level alone, nor from nonsense', () => {
    const ear = new DanceStyleClassifier()
    expect(hear(ear, 0, 20_000, { ...house, levelOnly: true })).toBe('groove')
    const odd = {
      ...house,
      flux: NaN,
      character: { bass: NaN, mid: Infinity, treble: NaN, vocal: NaN },
      spectralEntropy: NaN,
    }
    // Bands that are not finite are skipped and such an entropy is dropped, so the house music
    // that follows can still win.
    hear(ear, 20_000, 5000, odd)
    expect(hear(ear, 25_000, 12_000)).toBe('electro')
    expect(Object.values(ear.inspect().evidence).filter((value) => typeof value === 'number')).toSatisfy(
      (values: number[]) => values.every(Number.isFinite),
    )
  })
})
