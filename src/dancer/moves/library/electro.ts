/*
 * Holds the electro moves as keys on beats, with the poses that open them kept as constants above
 * the table. Each move returns to its opening key on its last beat, 4 or 8, so it can go round
 * without a jump. Most of the tension lies in the spacing and easing of the keys: `snap` or the
 * `hold` ease for sudden changes, plain `key` for the softer ones between.
 */
import { again, type DanceMove, free, key, snap } from '@/dancer/moves/library/moveKeys'

/**
 * Spread into every key of the running man, so he stays turned by 0.52 radians, about 30 degrees,
 * throughout. A key without it would break that steady direction.
 */
const ahead = { footwork: 1, turnAngle: 0.52 }
/**
 * Used on beats 0, 2 and 4, with `runRight` on 1 and 3. The keys on the half beats bring both feet
 * towards the other side, so each run step has a low point to start from.
 */
const runLeft = key(0, [4, 6, 0.1], [3, -1.4, -3.6, -3], [16, -10], { lLift: 24, lShin: 0.3, rHeel: 0.6, ...ahead })
const runRight = snap(1, [4, 6, 0.1], [2.2, 3.8, -1.6, 1.6], [-18, 18], {
  rLift: 24,
  rShin: -0.3,
  lHeel: 0.6,
  ...ahead,
})
/**
 * Shared by all keys of the glide except the one on beat 4, so the arms keep still while the feet
 * work. `as const` keeps it a tuple of four numbers instead of a `number[]`.
 */
const rail = [2.8, 1.6, -2.8, -1.6] as const
/**
 * `travel` grows by 0.12 a beat, from -0.24 here to 0.24 on beat 4, and shrinks by as much back to
 * the start. The even steps make the pull look steady, so a changed value needs its neighbours
 * changed too.
 */
const railStart = key(0, [0, 8, 0], rail, [0, 0], { travel: -0.24, footwork: 1 })
/**
 * The hop goes to one side on 0.5 and the other on 1, then the second half does it the other way
 * round and higher, with a `jump` of 22 after 14.
 */
const spongeStart = key(0, [0, 15, 0], [2, -3, -2, 3], [-6, 6], { footwork: 1 })
/**
 * Each key of this move has `free` in the same two places and gives a number only for the middle
 * one. The later keys use the `hold` ease, which stays put for 0.82 of its time: of the two beats
 * between keys, only about the last 0.36 is movement.
 */
const tutStart = key(0, [free, 4, free], [3.6, 3.9, -3.6, 3.9], [-10, 10], { head: 0.24, confidence: 0.85 })
/**
 * The sides change on every beat: `turnAngle` goes -0.28, 0.28, -0.28, 0.28, and the raised heel
 * changes with it. Four changes bring beat 4 back to this side, which an odd number wouldn't.
 */
const flapper = key(0, [-8, 13, -0.12], [3.6, 2, -3.6, -4.2], [-22, -4], { lHeel: 1, footwork: 1, turnAngle: -0.28 })
/**
 * Lies between the extremes: `glow` sinks from 0.5 to 0.35 by beat 3.6, jumps to 0.9 on beat 4 and
 * reaches 1 at 4.6, together with the highest `jump`. The gap of 0.4 beats after the long sinking
 * is what makes the burst sudden.
 */
const dropStart = key(0, [0, 4, 0], [0.6, 1, -0.6, -1], [-10, 10], { glow: 0.5, confidence: 0.4 })

/**
 * In each list the beats rise from 0 to `durationBeats`; whoever changes a length has to move the
 * closing `again` with it.
 */
export const electro = {
  // Runs hard and gets nowhere.
  'running-man': {
    style: 'electro',
    durationBeats: 4,
    meter: 4,
    accentBeats: [0, 1, 2, 3],
    keys: [
      runLeft,
      key(0.5, [0, 15, 0.04], [1, 0, -2, -1.4], [14, -14], { rHeel: 1, ...ahead }),
      runRight,
      key(1.5, [0, 15, 0.04], [2.4, 1.6, -2, 0], [-16, 12], { lHeel: 1, ...ahead }),
      again(runLeft, 2, { ease: 'snap' }),
      key(2.5, [0, 15, 0.04], [1, 0, -2, -1.4], [14, -14], { rHeel: 1, ...ahead }),
      again(runRight, 3, { ease: 'snap' }),
      key(3.5, [0, 15, 0.04], [2.4, 1.6, -2, 0], [-16, 12], { lHeel: 1, ...ahead }),
      again(runLeft, 4, { ease: 'snap' }),
    ],
  },
  // A magnet pulls him along a rail, and then the rail ends.
  't-step-glide': {
    style: 'electro',
    durationBeats: 8,
    meter: 4,
    accentBeats: [1, 2, 3, 5, 6, 7],
    keys: [
      railStart,
      snap(1, [3, 10, -0.1], rail, [-14, 0], { lLift: 12, rGround: 0.12, rHeel: 1, travel: -0.12, footwork: 1 }),
      key(2, [0, 8, -0.05], rail, [0, 0], { lGround: 0.08, rGround: -0.06, travel: 0, footwork: 1 }),
      snap(3, [3, 10, -0.1], rail, [-18, 0], { lLift: 16, rGround: 0.12, rHeel: 1, travel: 0.12, footwork: 1 }),
      key(4, [10, 6, 0.2], [4.8, 0.4, -1.6, -2], [-6, 0], { lLift: 6, travel: 0.24, footwork: 1, ease: 'linear' }),
      snap(5, [-3, 10, 0.1], rail, [0, 14], { rLift: 12, lGround: -0.12, lHeel: 1, travel: 0.12, footwork: 1 }),
      key(6, [0, 8, 0.05], rail, [0, 0], { lGround: 0.06, rGround: -0.08, travel: 0, footwork: 1 }),
      snap(7, [-3, 10, 0.1], rail, [0, 18], { rLift: 16, lGround: -0.12, lHeel: 1, travel: -0.12, footwork: 1 }),
      again(railStart, 8),
    ],
  },
  // Nobody was ever this glad to go to work.
  'spongebob-hop': {
    style: 'electro',
    durationBeats: 4,
    meter: 4,
    accentBeats: [0.5, 1, 2.5, 3],
    keys: [
      spongeStart,
      snap(0.5, [-8, 2, -0.2], [4.6, -3, -2.4, 3], [-2, 26], { jump: 14, rLift: 22, rShin: -0.25, footwork: 1 }),
      snap(1, [8, 8, 0.2], [2.4, -3, -4.6, 3], [-26, 2], { lLift: 20, lShin: 0.25, footwork: 1 }),
      key(1.5, [4, 18, 0.06], [1.6, -3, -2, 3], [-8, 4], { footwork: 1 }),
      key(2, [0, 22, 0], [0.6, -2, -0.6, 2], [-6, 6], { footwork: 1 }),
      snap(2.5, [8, 0, 0.2], [2.4, -3, -5.4, 2], [-26, 2], { jump: 22, lLift: 24, lShin: 0.25, footwork: 1 }),
      snap(3, [-8, 8, -0.2], [5.4, -2, -2.4, 3], [-2, 26], { rLift: 20, rShin: -0.25, footwork: 1 }),
      key(3.5, [-4, 19, -0.06], [2, -3, -1.6, 3], [-4, 8], { footwork: 1 }),
      again(spongeStart, 4),
    ],
  },
  // Egyptian wall painting with the hiccups.
  'tutting-box': {
    style: 'electro',
    durationBeats: 8,
    meter: 4,
    accentBeats: [0, 2, 4, 6],
    keys: [
      tutStart,
      key(2, [free, 4, free], [3.6, 4.1, -3.6, -4.1], [-10, 10], {
        head: 0,
        nod: -0.12,
        confidence: 0.95,
        ease: 'hold',
      }),
      key(4, [free, 4, free], [3.6, -3.9, -3.6, -3.9], [-10, 10], {
        head: -0.24,
        nod: 0,
        confidence: 0.85,
        ease: 'hold',
      }),
      key(6, [free, 8, free], [0.2, -3.6, -0.2, 3.6], [-12, 12], { head: 0, nod: 0.16, confidence: 1, ease: 'hold' }),
      again(tutStart, 8, { ease: 'hold', nod: 0 }),
    ],
  },
  // Great-grandmother's step, at her great-grandson's speed.
  'charleston-electro': {
    style: 'electro',
    durationBeats: 4,
    meter: 4,
    accentBeats: [0, 1, 2, 3],
    keys: [
      flapper,
      snap(1, [8, 13, 0.12], [3.6, 4.2, -3.6, -2], [4, 22], { rHeel: 1, footwork: 1, turnAngle: 0.28 }),
      snap(2, [-10, 19, -0.18], [4, 0.6, -2.6, -4.2], [-26, -10], { lHeel: 1, footwork: 1, turnAngle: -0.28 }),
      snap(3, [10, 19, 0.18], [2.6, 4.2, -4, -0.6], [10, 26], { rHeel: 1, footwork: 1, turnAngle: 0.28 }),
      again(flapper, 4, { ease: 'snap' }),
    ],
  },
  // Sinks for four beats, and then there are fireworks.
  'bass-drop-burst': {
    style: 'electro',
    durationBeats: 8,
    meter: 4,
    accentBeats: [4, 4.6, 6],
    keys: [
      dropStart,
      key(2, [3, 17, 0.05], [0, -1, 0, 1], [-10, 10], { nod: 0.3, glow: 0.4, confidence: 0.4 }),
      key(3.6, [0, 29, 0], [-1.4, -1.6, 1.4, 1.6], [-10, 10], { nod: 0.6, glow: 0.35, confidence: 0.5 }),
      snap(4, [0, 4, 0], [3.6, 1.6, -3.6, -1.6], [-16, 16], { jump: 16, nod: 0, glow: 0.9, confidence: 0.8 }),
      key(4.6, [0, -3, 0.06], [6.4, 0, -6.8, 0.2], [-28, 28], {
        jump: 38,
        lLift: 14,
        rLift: 8,
        glow: 1,
        confidence: 1,
      }),
      snap(6, [-8, 23, -0.18], [2, -3.4, -6.6, 0], [-18, 18], { nod: 0.2, glow: 0.9, confidence: 1 }),
      again(dropStart, 8),
    ],
  },
} as const satisfies Record<string, DanceMove>
