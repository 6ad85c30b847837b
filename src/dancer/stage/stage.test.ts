/*
 * Checks the stage by numbers, without painting anything: where dancers stand, what they do at a
 * given moment, how legs, faces and name tags come out, and that the random lights repeat. The
 * tests of whole figures share three names, a layout for them and a helper that turns the resting
 * moment into one at full energy. Several expected values are worked out from constants in the
 * tested code and move when those do.
 */
import { describe, expect, it } from 'vitest'
import { BLACK, contrastRatio, mix, READABLE, WHITE } from '@/core/theme/colour'
import { stillMoment } from '@/dancer/danceDirector'
import type { DanceMoment } from '@/dancer/danceMoment'
import { danceFace, NEUTRAL_FACE } from '@/dancer/figure/danceFace'
import { figureColors } from '@/dancer/figure/figureColors'
import { standingLegs } from '@/dancer/figure/limbs'
import { shortName, tagFontSize } from '@/dancer/figure/nameTag'
import { NEUTRAL_POSE, setTurn } from '@/dancer/moves/dancePose'
import { figuresAt } from '@/dancer/stage/figuresAt'
import { dancerRandom, spawnParticle } from '@/dancer/stage/particles'
import { stageLayout } from '@/dancer/stage/stageLayout'

describe('layout', () => {
  // 0.56 * 1000 is 560, and the only row stands at 0.96 * 500 = 480.
  it('puts whoever is alone a little to the right', () =>
    expect(stageLayout(1000, { top: 0, height: 500 }, 1).places[0]).toMatchObject({ x: 560, floor: 480 }))
  // A column takes at least 145 pixels: 300 and 390 have room for two, 1280 for eight, which
  // leaves two of the ten for the front row.
  it.each([
    [300, 4, [2, 2]],
    [390, 10, [2, 2, 2, 2, 2]],
    [1280, 10, [8, 2]],
    [1280, 0, []],
  ])('at %i pixels %i dancers stand in rows, the last in front', (width, count, rows) => {
    const { places } = stageLayout(width, { top: 0, height: 800 }, count)
    // Rounded so that tiny differences do not split a row. The set keeps the order of first
    // appearance, so the next check proves that the back rows come first.
    const floors = [...new Set(places.map(({ floor }) => Math.round(floor)))]
    expect(floors).toEqual(floors.toSorted((a, b) => a - b))
    expect(floors.map((floor) => places.filter((place) => Math.round(place.floor) === floor).length)).toEqual(rows)
    for (const { x, unit } of places) {
      // Sixty units to either side of the middle have to stay inside the picture.
      expect(x - 60 * unit).toBeGreaterThan(0)
      expect(x + 60 * unit).toBeLessThan(width)
    }
  })
})

/**
 * The beat lies midway between two beats; whatever a test passes in wins over these values.
 */
const dancing = (more: Partial<DanceMoment>): DanceMoment => ({
  ...stillMoment(),
  still: false,
  beat: 10.5,
  energy: 1,
  ...more,
})
const names = ['anna', 'boris', 'vera']
/**
 * Gives one row with three columns of 300, centred at 150, 450 and 750.
 */
const layout = stageLayout(900, { top: 0, height: 500 }, 3)

describe('figures', () => {
  it('stand still in one resting picture', () =>
    expect(figuresAt(stillMoment(), layout, names).map(({ pose }) => pose.travel)).toEqual(
      [0, 0, 0].map(() => expect.closeTo(0, 9)),
    ))
  it('hold hands in pairs; the third dances on alone', () => {
    const partners = { start: 0, style: 'groove', meter: 4, phase: 8 } as const
    const [anna, boris, vera] = figuresAt(dancing({ partners }), layout, names)
    expect(boris!.slot.x - anna!.slot.x).toBeLessThan(layout.columnWidth)
    expect(vera!.slot.x).toBe(layout.places[2]!.x)
    expect([anna, boris, vera].map((figure) => figure!.hand?.side)).toEqual([1, -1, undefined])
    // Turns each hand back from figure units into pixels, where 110 lies on the slot's `x`, and
    // adds the sway that was taken off for the reach. Both have to arrive at the same point.
    const meet = [anna!, boris!].map(
      ({ hand, pose, slot }) => slot.x + (hand!.x - 110) * slot.unit + pose.travel * slot.travel,
    )
    expect(meet[0]).toBeCloseTo(meet[1]!, 6)
  })
  it('make room for the guest of a duet, who has no name', () => {
    const figures = figuresAt(dancing({ duet: 14 }), layout, names)
    // The guest carries no label, so its opacity shows up instead: 1, fully visible. It comes
    // right after boris, the middle one of three.
    expect(figures.map(({ label, guest }) => label ?? guest)).toEqual(['anna', 'boris', 1, 'vera'])
  })
  it('all hold a microphone while there is rap', () => {
    const figures = figuresAt(dancing({ microphone: 1 }), layout, names)
    for (const { pose } of figures) expect(pose.mic).toBeGreaterThanOrEqual(0.94)
  })
})

describe('a figure', () => {
  const slot = { x: 0, floor: 0, unit: 1, travel: 100 }
  it('sinks where a foot is too far away for a straight leg', () => {
    const pose = { ...NEUTRAL_POSE, lStep: -40 }
    const { drop, legs } = standingLegs(pose, slot)
    expect(drop).toBeGreaterThan(15)
    expect(legs[0]!.ankle).toMatchObject({ x: expect.closeTo(42, 6), y: expect.closeTo(185, 6) })
  })
  // Turned by half a circle, left and right change places, so distances from the centre line at
  // 110 are compared instead of signed positions.
  it.each([0, Math.PI])('bends its knees outwards, turned by %f', (angle) => {
    const pose = { ...NEUTRAL_POSE, hipY: 25 }
    setTurn(pose, angle)
    for (const { hip, knee } of standingLegs(pose, slot).legs)
      expect(Math.abs(knee.x - 110)).toBeGreaterThan(Math.abs(hip.x - 110) + 5)
  })
  it('has no expression without energy, and roars with it', () => {
    expect(danceFace('metal', 0.1, 0, 1)).toEqual(NEUTRAL_FACE)
    const roar = danceFace('rock', 0.1, 1, 1)
    expect(roar.opening).toBeGreaterThan(8)
    expect(roar.eyelid).toBeGreaterThan(0.7)
  })
  // Sixteen characters fit; a longer name keeps fifteen and gets an ellipsis. The planet takes two
  // UTF-16 units and the astronaut is joined from several code points, yet each has to count as
  // one and never be cut apart.
  it.each([
    ['sixteen letters!', 'sixteen letters!'],
    ['twenty letters, here', 'twenty letters,…'],
    ['🪐'.repeat(16), '🪐'.repeat(16)],
    ['🪐'.repeat(17), `${'🪐'.repeat(15)}…`],
    ['👩‍🚀'.repeat(17), `${'👩‍🚀'.repeat(15)}…`],
  ])('wears the name %s as %s', (name, shown) => expect(shortName(name)).toBe(shown))
  it.each([
    ['a dark page', BLACK, [216, 170, 91], [244, 216, 155]],
    ['a light page', WHITE, [58, 91, 208], [44, 69, 156]],
  ] as const)('has a name that can be read through the translucent picture on %s', (_where, page, gold, goldLight) => {
    // Letters and their background are both mixed with the page at 0.7, the share that the stage's
    // fade leaves, since contrast counts as it is seen.
    const { letters, ink } = figureColors({ gold, goldLight })
    expect(contrastRatio(mix(page, letters, 0.7), mix(page, ink, 0.7))).toBeGreaterThan(READABLE)
  })
  // Multiplied by the unit these sizes come to 4.8, 9.5 and 11.25: they grow far more slowly than
  // the unit does.
  it.each([
    [0.2, 24],
    [1, 9.5],
    [3, 3.75],
  ])('has letters at a unit of %f in size %f', (unit, size) => expect(tagFontSize(unit)).toBe(size))
})

// The first number from seed 7 is almost 0, which gives hue 0; the second, about 0.9208, gives 600
// + 0.4208 * 750 = 915.57. Drawing the fields in another order would change both.
it('has the same sparkle every time', () => {
  const random = dancerRandom()
  const [first, burst] = [spawnParticle(random, 1000, 500, false), spawnParticle(random, 1000, 500, true)]
  expect(first).toMatchObject({ hue: 0, x: expect.closeTo(915.57, 2) })
  expect(burst).toMatchObject({ y: 475, life: 0 })
})
