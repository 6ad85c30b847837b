/*
 * Checks the moves by sampling them at chosen beats and energies and comparing the poses. The
 * first groups look at easing, blending, keyed moves and computed moves on their own. The last
 * group runs each listed move through the leg solver and feeds it numbers that are not finite.
 * Where a call has a further number after the base pose or the move, that is the stunt energy,
 * which decides about spins and flips apart from the ordinary energy.
 */
import { describe, expect, it } from 'vitest'
import { standingLegs } from '@/dancer/figure/limbs'
import { sampleArmDance } from '@/dancer/moves/armDances'
import { dancePose } from '@/dancer/moves/danceMoves'
import { blendPoses, type DancePose, dancerChannels, NEUTRAL_POSE, setTurn } from '@/dancer/moves/dancePose'
import { applyEase } from '@/dancer/moves/easing'
import { danceMoveLibrary } from '@/dancer/moves/library/danceMoveLibrary'
import type { ComputedMove, LibraryMove, MoveName } from '@/dancer/moves/moveName'
import { sampleMove } from '@/dancer/moves/sampleMove'
import { sampleStepCycle, stepCycleKeys } from '@/dancer/moves/stepCycle'

const library = Object.keys(danceMoveLibrary) as LibraryMove[]
/**
 * Listed by hand: the type refuses a wrong name but does not notice a missing one, so a new
 * computed move is tested only once it is added here.
 */
const computed: ComputedMove[] = [
  ...(['nod', 'bounce', 'glide', 'groove', 'lock', 'wave', 'pivot', 'kick', 'stomp', 'horns', 'punch'] as const),
  ...([
    'conduct',
    'sweep',
    'float',
    'pocket',
    'shuffle',
    'point',
    'shadow',
    'reach',
    'moonwalk',
    'side-glide',
  ] as const),
  ...(['gravity-lean', 'frontflip', 'backflip', 'cipher', 'sing', 'electro-cross', 'electro-lock'] as const),
  ...(['salsa-basic', 'salsa-cross', 'waltz-box', 'waltz-turn', 'slide-turn', 'salute', 'slow-bow'] as const),
]
const all: MoveName[] = [...library, ...computed]

/** The formulas give -0 where a still figure has 0. */
function expectSame(pose: DancePose, other: DancePose): void {
  // Only the fields of `other` are compared. The field name is passed along so that a failure says
  // which channel differs.
  for (const field of Object.keys(other) as (keyof DancePose)[]) expect(pose[field], field).toBeCloseTo(other[field], 9)
}

// "hold" is still at 0 at 0.82 and half way at 0.91, which is the middle of the 0.18 that remains.
it.each([
  ['bounce', 0.91, 0.89],
  ['hold', 0.82, 0],
  ['hold', 0.91, 0.5],
  ['snap', 0.5, 0.1035],
  ['linear', 0.3, 0.3],
] as const)('eases by "%s"', (ease, t, eased) => expect(applyEase(t, ease)).toBeCloseTo(eased, 3))

describe('blended poses', () => {
  const facing = (angle: number) => {
    const pose = { ...NEUTRAL_POSE }
    setTurn(pose, angle)
    return pose
  }
  const half = (a: number, b: number) =>
    blendPoses([
      { pose: facing(a), weight: 0.5 },
      { pose: facing(b), weight: 0.5 },
    ])
  // The mean of two opposite directions has no length and so no direction, hence the fixed answer.
  it('meet facing the viewer when they look opposite ways', () =>
    expect(half(0, Math.PI)).toMatchObject({ turnX: 1, turnZ: expect.closeTo(0, 9) }))
  // The plain mean of these two directions is only cos(0.2), about 0.98, long. Expecting the exact
  // cosine and sine shows that the blend is brought back to length 1.
  it('face the way between them otherwise', () =>
    expect(half(0, 0.4)).toMatchObject({
      turnX: expect.closeTo(Math.cos(0.2), 9),
      turnZ: expect.closeTo(Math.sin(0.2), 9),
    }))
})

describe('library moves', () => {
  it.each([0, -1, Number.NaN])('rest in their base at energy %s', (energy) =>
    expect(sampleMove('turn-away-gaze', 4, energy, NEUTRAL_POSE)).toEqual(NEUTRAL_POSE),
  )
  // This move lasts 8 beats, so -1 wraps to 7 and 8 to 0. A beat that is not finite counts as 0.
  it.each([
    [-1, 7],
    [8, 0],
    [Number.NaN, 0],
    [Infinity, 0],
  ])('take beat %s for %s', (beat, same) =>
    expect(sampleMove('drill-sturdy', beat, 1, NEUTRAL_POSE)).toEqual(
      sampleMove('drill-sturdy', same, 1, NEUTRAL_POSE),
    ),
  )
  // A channel missing from both keys takes the base value on both sides, so nothing is added to it
  // at any energy.
  it('leave a channel alone that no key nearby names', () => {
    const base = { ...NEUTRAL_POSE, hipX: 3, mic: 0.4 }
    expect(sampleMove('tutting-box', 3.9, 0.7, base)).toMatchObject({ hipX: 3, mic: 0.4 })
  })
  // Stunt energy alone decides: 0.37 gives no spin even at full energy, 0.38 gives the whole spin
  // even at energy 0.1.
  it('spin whole or not at all', () => {
    expect(sampleMove('drill-sturdy', 4.9, 1, NEUTRAL_POSE, 0.37)).toMatchObject({ turnX: 1, turnZ: 0 })
    expect(sampleMove('drill-sturdy', 4.9, 0.1, NEUTRAL_POSE, 0.38).turnX).toBeCloseTo(-1, 9)
  })
  // The keyed turn is π here. Energy 0.29 is half of 0.58 and eases to 0.5, so the turn is π/2
  // with cosine 0; at 0.58 it is whole, with cosine -1.
  it.each([
    [0.29, 0],
    [0.58, -1],
  ])('look away at energy %s as far as %s', (energy, turnX) =>
    expect(dancePose(4, energy, 'turn-away-gaze').turnX).toBeCloseTo(turnX, 9),
  )
  // `sampleMove` searches the keys in order and needs one at each end of the loop, so ascending
  // beats from 0 to the duration are a precondition for the data.
  it.each(library)('%s begins again where it ends', (move) => {
    const { durationBeats, keys } = danceMoveLibrary[move]
    const beats = keys.map(({ beat }) => beat)
    expect([beats[0], beats.at(-1)]).toEqual([0, durationBeats])
    expect(beats).toEqual(beats.toSorted((a, b) => a - b))
    // The duration itself would wrap to 0 and compare the start with itself, so the sample is
    // taken just before it.
    expectSame(dancePose(durationBeats - 1e-9, 1, move), dancePose(0, 1, move))
  })
  it('stay within what the figure can do', () => {
    const found = Object.fromEntries(
      dancerChannels.map((channel) => {
        // A key that leaves a channel out counts as 0 here, although sampling would take the base
        // value.
        const values = library.flatMap((move) => danceMoveLibrary[move].keys.map((key) => key[channel] ?? 0))
        return [channel, [Math.min(...values), Math.max(...values)]] as const
      }),
    )
    const limits: Partial<Record<keyof DancePose, [number, number]>> = {
      hipX: [-18, 18],
      hipY: [-3, 29],
      lean: [-0.32, 0.28],
      head: [-0.24, 0.24],
      nod: [-0.22, 0.66],
      lUpper: [-5.1, 8.2],
      rUpper: [-9.4, 5.1],
      lFore: [-3.9, 4.25],
      rFore: [-4.25, 3.9],
      lStep: [-28, 20],
      rStep: [-20, 28],
      lLift: [0, 24],
      rLift: [0, 24],
      travel: [-0.24, 0.24],
      jump: [0, 38],
    }
    for (const [channel, [least, most]] of Object.entries(limits)) {
      expect(found[channel]![0], channel).toBeGreaterThanOrEqual(least)
      expect(found[channel]![1], channel).toBeLessThanOrEqual(most)
    }
  })
})

describe('computed moves', () => {
  it.each(computed)('%s rests without energy', (move) => {
    // The moves rest in the neutral pose except for the glow, which is lower for "shadow".
    const still = { ...NEUTRAL_POSE, glow: move === 'shadow' ? 0.44 : 0.55 }
    for (const beat of [0, 1.3, 2.5, 13.7]) expectSame(dancePose(beat, 0, move), still)
  })
  it.each([
    [24, 0],
    [-1, 23],
    [Number.NaN, 0],
  ])('take beat %s for %s', (beat, same) => expectSame(dancePose(beat, 1, 'groove'), dancePose(same, 1, 'groove')))
  // Energy and stunt energy are set against each other: 0 with 0.6 still flips, while 1 with 0.49
  // only jumps, and half as high.
  it('somersault with the energy for it, and jump without', () => {
    expect(dancePose(2.55, 0, 'frontflip', 0.6)).toMatchObject({
      flipX: expect.closeTo(-1, 9),
      jump: expect.closeTo(71, 9),
    })
    expect(dancePose(2.55, 1, 'frontflip', 0.49)).toMatchObject({ flipX: 1, jump: expect.closeTo(35, 9) })
  })
  it('pivot once about themselves, the other way in every second block', () => {
    // Beats 2 and 10 are the same place in two successive blocks of 8, so only the direction may
    // differ.
    const turns = [2, 10].map((beat) => Math.sign(dancePose(beat, 0, 'pivot', 0.38).turnZ))
    expect(turns).toEqual([1, -1])
    expectSame(dancePose(5.5, 0, 'pivot', 0.38), NEUTRAL_POSE)
  })
  it('glide no bigger once there is a third of the energy', () => {
    const { travel, lGround, lHeel, lean, lUpper, turnZ } = dancePose(3, 0.38, 'side-glide')
    expect(dancePose(3, 1, 'side-glide')).toMatchObject({ travel, lGround, lHeel, lean, lUpper, turnZ })
    expect(dancePose(3, 0.2, 'side-glide').travel / travel).toBeCloseTo(0.55, 2)
  })
  it.each([
    [0.34, 0],
    [0.76, 1],
  ])('show horns at energy %s as far as %s', (energy, size) =>
    expect(dancePose(2, energy, 'horns').lHorns).toBeCloseTo(size, 9),
  )
  // Fractions outside 0 to 1 are held at the ends, and 0.5 falls exactly on row 16, so no
  // interpolation blurs the comparison.
  it('walk backwards from the first row of the cycle to the last', () => {
    expect([-1, 0.5, 2].map((fraction) => sampleStepCycle(fraction).travel)).toEqual(
      [0, 16, 32].map((row) => stepCycleKeys[row]![0]),
    )
  })
  it('go round with their arms', () => {
    // `sampleArmDance` writes into the pose it is given, so each call needs its own copy.
    const [first, later] = [{ ...NEUTRAL_POSE }, { ...NEUTRAL_POSE }]
    sampleArmDance(first, 'armWave', 0, 1)
    sampleArmDance(later, 'armWave', 2, 1)
    expect(later).toEqual(first)
  })
})

describe.each(all)('%s', (move) => {
  it('keeps its legs as long as they are, and lets no bad number through', () => {
    const slot = { x: 0, floor: 0, unit: 1, travel: 115 }
    // A step of 0.125 is exact in binary, so the 192 samples do not drift.
    for (let beat = 0; beat < 24; beat += 0.125) {
      const { legs } = standingLegs(dancePose(beat, 1, move), slot)
      for (const [i, { hip, knee, ankle }] of legs.entries()) {
        const length = Math.hypot(knee.x - hip.x, knee.y - hip.y) + Math.hypot(ankle.x - knee.x, ankle.y - knee.y)
        // Thigh and shin are measured together, so a leg stretched to reach its foot shows up
        // here.
        expect(length, `leg ${i} at ${beat}`).toBeLessThan(78.5)
      }
    }
    for (const bad of [Number.NaN, Infinity])
      expect(Object.values(dancePose(bad, bad, move)).every((value) => Number.isFinite(value))).toBe(true)
  })
})
