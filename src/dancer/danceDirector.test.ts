/*
 * Runs the director on made-up time, with a silent reader for demonstrations and invented frames
 * for music. The helper collects each moment and each style told, and the tests look for the beats
 * at which partners or a duet appear. Since the director keeps its energy, beat and phrases
 * between calls, time must go forward in small steps.
 */
import { describe, expect, it } from 'vitest'
import { DanceDirector, type DanceWishes, type Demonstration, levelEnergy, smoothEnergy } from '@/dancer/danceDirector'
import type { DanceMoment } from '@/dancer/danceMoment'
import type { DanceAudioFrame } from '@/dancer/ear/danceFrame'
import { figuresAt } from '@/dancer/stage/figuresAt'
import { stageLayout } from '@/dancer/stage/stageLayout'

const WISHES: DanceWishes = { intensity: 1, queue: true, dancers: 3, motion: 1 }

/** Every 16 ms for so many beats, at 120 a minute. */
function dance(beats: number, demo: Demonstration, wishes: Partial<DanceWishes> = {}) {
  const styles: string[] = []
  const silence = { read: () => null, disconnect() {} }
  const director = new DanceDirector(silence, (style) => styles.push(style), { running: true, ...demo })
  const moments: DanceMoment[] = []
  // A beat lasts 500 ms. Steps of 16 ms stay below the longest step the director counts, so no
  // time is lost.
  for (let now = 0; now <= beats * 500; now += 16) moments.push(director.advance(now, { ...WISHES, ...wishes }))
  return { styles, moments }
}
/**
 * Beats are rounded, so a phrase that ends just before 48 has 48 as its last entry.
 */
const beatsWith = (moments: DanceMoment[], field: 'partners' | 'duet') =>
  moments.flatMap((moment) => (moment[field] === undefined ? [] : [Math.round(moment.beat)]))

// At 0.006 the first factor is 0.5 and the second rests on its floor of 0.38, which gives 0.19. At
// 0.052 the root term passes 1 and is cut off.
it.each([
  [0.012, 0.48],
  [0.006, 0.19],
  [0.052, 1],
])('a level of %f moves them by %f', (level, energy) => expect(levelEnergy(level)).toBeCloseTo(energy, 2))

it('calms down more slowly than it wakes up', () => {
  // After exactly one pace the way left is 1/e, about 0.368.
  expect(smoothEnergy(0, 1, 170)).toBeCloseTo(0.632, 3)
  expect(smoothEnergy(1, 0, 460)).toBeCloseTo(0.368, 3)
})

describe('a demonstration', () => {
  // A single dancer has no partner phrases, which would hold back style changes. The wish moves on
  // every 24 beats, so 96 brings the fifth style.
  it('goes through the styles at the ends of their phrases', () =>
    expect(dance(100, {}, { dancers: 1 }).styles).toEqual(['groove', 'flow', 'rock', 'metal', 'rap']))
  it('lets neighbours dance together from beat 32 for four bars', () => {
    const beats = beatsWith(dance(60, { style: 'groove' }).moments, 'partners')
    expect([beats[0], beats.at(-1)]).toEqual([32, 48])
    expect(beatsWith(dance(60, { style: 'groove' }, { dancers: 1 }).moments, 'partners')).toEqual([])
  })
  it('has a duet unless there are ten', () => {
    expect(beatsWith(dance(4, { duet: true }).moments, 'duet').length).toBeGreaterThan(100)
    expect(beatsWith(dance(4, { duet: true }, { dancers: 10 }).moments, 'duet')).toEqual([])
  })
})

it('settles when the music falls silent', () => {
  let level = 0.1
  const read = (): DanceAudioFrame => ({
    sourceRevision: 1,
    level,
    flux: 0,
    character: { bass: 0, mid: 0, treble: 0, vocal: 0 },
  })
  const director = new DanceDirector({ read, disconnect() {} }, () => {})
  const energyAt = (from: number, to: number) => {
    let energy = 0
    for (let now = from; now <= to; now += 16) ({ energy } = director.advance(now, WISHES))
    return energy
  }
  // The last sound is heard at 1600 and held for 380 ms: 1968 is still within that time, 1984 is
  // past it.
  expect(energyAt(0, 1600)).toBeGreaterThan(0.99)
  level = 0
  expect(energyAt(1616, 1968)).toBeGreaterThan(0.99)
  expect(energyAt(1984, 5000)).toBeLessThan(0.01)
})

it('lets no bad number reach a pose', () => {
  const bad = [Number.NaN, Infinity, -Infinity, -1, 5]
  let turn = 0
  // The counter runs on between reads, so a field does not keep meeting the same bad value.
  const next = () => bad[turn++ % bad.length]!
  const read = (): DanceAudioFrame => ({
    sourceRevision: 1,
    level: next(),
    flux: next(),
    spectralEntropy: next(),
    onsets: { bass: next(), mid: next(), treble: next() },
    character: { bass: next(), mid: next(), treble: next(), vocal: next(), subBass: next(), vocalPresence: next() },
    ...(turn % 3 === 0 && { chroma: Array.from({ length: 12 }, next) }),
  })
  const director = new DanceDirector({ read, disconnect() {} }, () => {})
  const layout = stageLayout(900, { top: 0, height: 500 }, 3)
  // Fails by hand with the time, rather than making an assertion for each of the many numbers.
  for (let now = 0; now < 20_000; now += 17)
    for (const { pose, face } of figuresAt(director.advance(now, WISHES), layout, []))
      for (const value of [...Object.values(pose), ...Object.values(face)])
        if (!Number.isFinite(value)) expect.fail(`at ${now} ms`)
})
