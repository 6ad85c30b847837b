/*
 * Checks the parts that decide what is danced together and when: style changes, the sequence of
 * moves, partner phrases and the guest's duet. The classes carry state from call to call, so their
 * tests feed rising beats to one instance and read each answer in order. The pose functions depend
 * on their arguments alone and are sampled at chosen beats, mostly where a ramp starts, ends or
 * stands still.
 */
import { describe, expect, it } from 'vitest'
import { duetScene } from '@/dancer/choreography/duetScene'
import { PartnerPhrase } from '@/dancer/choreography/partnerPhrase'
import { mirrorPose, partnerPose, warpAtStop } from '@/dancer/choreography/partnerPose'
import { dancerMoveBeat, sequencedPose } from '@/dancer/choreography/sequencedPose'
import { StyleClock } from '@/dancer/choreography/styleClock'
import { dancePose } from '@/dancer/moves/danceMoves'
import { type DancePose, NEUTRAL_POSE } from '@/dancer/moves/dancePose'
import { DANCE_STYLES } from '@/music/tags/danceStyle'

describe('the style clock', () => {
  // A groove phrase lasts 8 beats. Beat 8.1 opens the second one but may not change, so it only
  // takes the new stunt energy; 16.2 opens the third and changes. The new style starts at the
  // whole beat 16, while the fade counts from 16.2 and is half done one beat later.
  it('changes at the end of a phrase, and lets the old style come to rest', () => {
    const clock = new StyleClock('groove')
    expect(clock.update(5, 'rock', true, 0.7).current.style).toBe('groove')
    expect(clock.update(8.1, 'rock', false, 0.7).current).toMatchObject({ style: 'groove', stuntEnergy: 0.7 })
    expect(clock.update(12, 'rock', true, 0.2).current.stuntEnergy).toBe(0.7) // decided for the whole phrase
    const change = clock.update(16.2, 'rock', true, 0.3)
    expect(change).toMatchObject({ current: { style: 'rock', startBeat: 16, stuntEnergy: 0.3 }, blend: 0 })
    const half = clock.update(17.2, 'rock', true, 0.3)
    expect(half.blend).toBeCloseTo(0.5)
    expect(half.previous?.beat).toBeCloseTo(16.2 + 0.4, 1)
    expect(clock.update(18.2, 'rock', true, 0.3)).toMatchObject({ blend: 1 })
    expect(clock.update(18.2, 'rock', true, 0.3).previous).toBeUndefined()
  })
  it('begins fully in its first style', () => expect(new StyleClock('flow').update(0, 'flow', true, 0).blend).toBe(1))
  it('begins a waltz with a bar', () => {
    const clock = new StyleClock('groove')
    // The bar began two beats before beat 33, so the waltz counts from 33 - 2 = 31.
    expect(clock.update(33.4, 'waltz', true, 0.5, 2).current.startBeat).toBe(31)
  })
})

it('gives neighbours different moves, the fifth that of the first', () => {
  // Two beats into the style, dancer 1 is one phrase of 8 ahead, at 10. Dancer 4 wraps round to
  // the offset of dancer 0.
  const clock = { style: 'rock', startBeat: 4, stuntEnergy: 0.5 } as const
  expect([0, 1, 4, 5].map((dancer) => dancerMoveBeat(clock, 6, dancer))).toEqual([2, 10, 2, 10])
})

it('glides from one move into the next', () => {
  for (const style of DANCE_STYLES) {
    const length = style === 'waltz' ? 6 : 8
    for (const at of [length, 2 * length]) {
      // Just before the boundary the next move has almost the full weight, and just after it that
      // move stands alone, so a jump here would mean that the takeover is incomplete.
      const [before, after] = [at - 1e-6, at + 1e-6].map((beat) => sequencedPose(beat, 1, style, 0)) as [
        DancePose,
        DancePose,
      ]
      for (const key of Object.keys(before) as (keyof DancePose)[]) expect(after[key]).toBeCloseTo(before[key], 1)
    }
  }
})

describe('partners', () => {
  /** From which beat to which they dance together. */
  const together = (meter: 3 | 4, until: number, ready: (beat: number) => boolean = () => true) => {
    // One instance for the whole run, because it remembers the cycle in which it last began.
    const phrase = new PartnerPhrase()
    const beats: number[] = []
    for (let beat = 0; beat < until; beat++) {
      const now = { beat, measureBeat: beat % meter, style: 'rock', meter, enabled: true } as const
      if (phrase.update({ ...now, ready: ready(beat) })) beats.push(beat)
    }
    // First beat, last beat and how many there were, which shows a gap between two phrases.
    return [beats[0], beats.at(-1), beats.length]
  }
  it('meet once in 96 beats, for four bars', () => {
    // Four bars of four from 32 on end before 48. The next cycle adds 96, so its phrase runs from
    // 128 to 143.
    expect(together(4, 128)).toEqual([32, 47, 16])
    expect(together(4, 192)).toEqual([32, 143, 32])
    expect(together(3, 96)).toEqual([36, 47, 12])
    // Beat 32 is the one bar start inside the window, so being ready only after 40 is too late for
    // this cycle.
    expect(together(4, 96, (beat) => beat > 40)).toEqual([undefined, undefined, 0])
  })

  it('stop together, and catch up', () => {
    // Time stands at 12 until 12.75 and has caught up 1.4 beats later, at 14.15.
    expect([10, 12, 12.7, 14.2].map((time) => warpAtStop(time, 12))).toEqual([10, 12, 12, expect.closeTo(14.2, 1)])
    const freeze = [12.1, 12.7].map((time) => partnerPose(time, 'rock', 4, 1, 1).pose)
    expect(freeze[0]).toEqual(freeze[1])
  })

  it('join hands in the middle, the one who is left over keeps his', () => {
    // Beat 8 is the middle of the 16, where all ramps in and out are complete.
    expect(partnerPose(8, 'salsa', 4, 1, 1)).toMatchObject({ weight: 1, approach: 1, contact: 1, handY: 111 })
    expect(partnerPose(8, 'salsa', 4, 1, 1, false)).toMatchObject({ weight: 1, approach: 0, contact: 0 })
    // Rock claps on even beats: on an odd one the cosine is -1 and the clap falls to 0.
    expect(partnerPose(9, 'rock', 4, 1, 1).contact).toBeCloseTo(0)
    // Two bars in, the turn is back with the leader, who holds the microphone.
    expect(partnerPose(8, 'rap', 4, 1, 1)).toMatchObject({ contact: 0, approach: 0.36, pose: { mic: 1 } })
    expect(partnerPose(8, 'rap', 4, -1, 1).pose.mic).toBeCloseTo(0)
    expect(partnerPose(8, 'salsa', 4, 1, 0.1).weight).toBeLessThan(0.14)
  })

  // Each left and right pair is swapped and the angles change sign, so a swap made on one side
  // only would not come back.
  it('are the same again when mirrored twice', () => {
    const pose = dancePose(3.3, 1, 'suzie-q')
    const twice = mirrorPose(mirrorPose(pose))
    for (const key of Object.keys(pose) as (keyof DancePose)[]) expect(twice[key]).toBeCloseTo(pose[key])
  })
})

it('lets a guest come, kiss, dance and go', () => {
  const scene = (beat: number) => duetScene(beat, NEUTRAL_POSE)
  // The guest starts 0.88 + 2.1 = 2.98 steps from the middle, still invisible.
  expect(scene(0)).toMatchObject({ guestOpacity: 0, ensemble: 0, joined: 0, guestOffset: 2.98 })
  expect(scene(4.7)).toMatchObject({ guestOpacity: 1, kiss: 1, ensemble: 1 })
  expect(scene(15)).toMatchObject({ joined: 1, kiss: 0 })
  expect(scene(24)).toMatchObject({ guestOpacity: 0, ensemble: 0, joined: 0 })
  // Also before the beginning and after the end of the 24 beats, where the ramps must hold their
  // end values.
  const poses = [-1, 0, 4.7, 8, 15, 21, 30].flatMap((beat) => [scene(beat).lead, scene(beat).guest])
  expect(poses.every((pose) => Object.values(pose).every(Number.isFinite))).toBe(true)
})
