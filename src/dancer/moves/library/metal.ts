/*
 * Five moves built from a few fixed shapes: arms and feet are shared tuples, and mostly hips, nod
 * and lifted legs change from key to key. The named poses are set down once and brought back by
 * `again`, which clears the ease; that is why so many copies here ask for 'snap' or 'linear'
 * again. The last key of each move is its first pose at `durationBeats`, which keeps the loop
 * closed.
 */
import { again, type DanceMove, key, snap } from '@/dancer/moves/library/moveKeys'

/**
 * `as const` keeps this a tuple of four. As a plain number[] it wouldn't fit the arms of `key`,
 * which wants exactly four values.
 */
const low = [3.4, -3.4, -3.4, 3.4] as const
const wide = [-28, 28] as const
/**
 * The squat goes further in steps while arms and feet stay put: hipY runs 11, 13, 19, 19, 24, 24
 * and 29 from beat 0 to 6. Keep that order when changing one of them.
 */
const squatStart = key(0, [0, 11, 0], low, wide, { nod: 0 })
/**
 * Held to beat 7 by a linear copy, which leaves one beat for the way back to 11.
 */
const squatEnd = snap(6, [0, 29, 0], [3.6, 4, -3.4, 3.4], wide, { lHorns: 1, nod: 0.1 })

const braced = [-24, 24] as const
const brace = [1.8, -3, -1.8, 3] as const
/**
 * Comes back at beats 4, 6 and 8, as the point where each circle closes. The first circle takes
 * four beats, one for each quarter; the second needs only two, with keys half a beat apart and
 * linear easing so that it runs on without stopping.
 */
const hairDown = key(0, [0, 25, 0], brace, braced, { rHorns: 0.4, nod: 0.66 })

/**
 * Left leg up at 0, right at 1, left at 2, right at 3. The closing copy lifts the left again, so
 * the alternation goes on across the repeat.
 */
const antStart = key(0, [5, 12, 0.16], [4.4, 0.8, 3, 0.6], [-8, 10], { lLift: 22, nod: 0.24, footwork: 1 })
const slamStart = key(0, [0, 4, 0], [3.6, 1, -3.6, -1], [-18, 18], { nod: -0.1 })
/**
 * The wind-up at 1.6 has hipY at -3, so the drop to 29 has 0.4 beats. He stays down until 3.6; the
 * second slam, at 6, has no such hold.
 */
const slamFloor = snap(2, [0, 29, 0], [1, -2.4, -1, 2.4], [-24, 24], { nod: 0.66 })

const statue = [4.4, 3.6, -2, 3.6] as const
const kickLeft = key(0, [0, 12, 0], statue, [-14, 14], { lHorns: 0.8, rHorns: 0.4, lLift: 18, nod: 0.1 })
/**
 * Differs from kickLeft in the leg and the missing nod. Its own snap serves beat 0.5 only, since
 * each copy starts without an ease and must ask for it. The copies at 3 and 3.5 also raise the
 * lift from 18 to 24, because what is passed to `again` wins over the copied value.
 */
const kickRight = snap(0.5, [0, 12, 0], statue, [-14, 14], { lHorns: 0.8, rHorns: 0.4, rLift: 18 })

export const metal = {
  // Nearly sits down, in deadly earnest.
  'crabcore-squat': {
    style: 'metal',
    durationBeats: 8,
    meter: 4,
    accentBeats: [0, 2, 4, 6],
    keys: [
      squatStart,
      key(1, [-5, 13, -0.08], low, wide),
      snap(2, [0, 19, 0], low, wide, { nod: 0.2 }),
      key(3, [5, 19, 0.08], low, wide),
      snap(4, [0, 24, 0], low, wide, { nod: 0.3 }),
      key(5, [-5, 24, -0.08], low, wide),
      squatEnd,
      again(squatEnd, 7, { ease: 'linear' }),
      again(squatStart, 8),
    ],
  },
  // Hair that isn't there picks up speed.
  'windmill-headbang': {
    style: 'metal',
    durationBeats: 8,
    meter: 4,
    accentBeats: [0, 1, 2, 3, 4, 5, 6, 7],
    keys: [
      hairDown,
      snap(1, [16, 14, 0.28], brace, braced, { rHorns: 0.4, nod: 0.3 }),
      snap(2, [0, 4, 0], brace, braced, { rHorns: 0.4, nod: -0.2 }),
      snap(3, [-16, 14, -0.28], brace, braced, { rHorns: 0.4, nod: 0.3 }),
      again(hairDown, 4, { ease: 'snap' }),
      key(4.5, [17, 14, 0.28], brace, braced, { rHorns: 0.4, nod: 0.3, ease: 'linear' }),
      key(5, [0, 2, 0], brace, braced, { rHorns: 0.4, nod: -0.22, ease: 'linear' }),
      key(5.5, [-17, 14, -0.28], brace, braced, { rHorns: 0.4, nod: 0.3, ease: 'linear' }),
      again(hairDown, 6, { ease: 'linear' }),
      snap(7, [0, 0, 0], [4.4, 2, -5.4, -1.4], braced, { lHorns: 1, rHorns: 1, nod: -0.22 }),
      again(hairDown, 8, { ease: 'snap' }),
    ],
  },
  // Stamps on ants, with a run-up of the arms.
  'hardcore-twostep': {
    style: 'metal',
    durationBeats: 4,
    meter: 4,
    accentBeats: [0, 1, 2, 3],
    keys: [
      antStart,
      snap(1, [-5, 12, -0.16], [-3, -0.6, -4.4, -0.8], [-10, 8], { rLift: 22, nod: 0.24, footwork: 1 }),
      snap(2, [8, 14, 0.24], [6, 0.4, 4, 0.6], [-14, 14], { lLift: 24, nod: 0.34, footwork: 1 }),
      snap(3, [-8, 14, -0.24], [-4, -0.6, -6, -0.4], [-14, 14], { rLift: 24, nod: 0.34, footwork: 1 }),
      again(antStart, 4, { ease: 'snap' }),
    ],
  },
  // Waits for two beats, and hits the floor.
  'breakdown-slam': {
    style: 'metal',
    durationBeats: 8,
    meter: 4,
    accentBeats: [2, 6],
    keys: [
      slamStart,
      key(1.6, [6, -3, 0.1], [6.4, 0.2, -6, -0.4], [-18, 18], { lLift: 18, nod: -0.22 }),
      slamFloor,
      again(slamFloor, 3.6, { ease: 'linear' }),
      key(5.6, [-10, 0, -0.22], [5, 0.6, -7.4, 0.6], [-18, 26], { rLift: 24, nod: -0.2 }),
      snap(6, [12, 28, 0.26], [5, 0.8, 0.6, 0.6], [-18, 26], { nod: 0.6 }),
      again(slamStart, 8),
    ],
  },
  // Feet at double speed under a statue.
  'double-kick-stomp': {
    style: 'metal',
    durationBeats: 4,
    meter: 4,
    accentBeats: [0, 0.5, 1, 1.5, 2, 2.5, 3, 3.5],
    keys: [
      kickLeft,
      kickRight,
      again(kickLeft, 1, { ease: 'snap' }),
      again(kickRight, 1.5, { ease: 'snap' }),
      again(kickLeft, 2, { ease: 'snap' }),
      again(kickRight, 2.5, { ease: 'snap' }),
      again(kickLeft, 3, { ease: 'snap', lLift: 24 }),
      again(kickRight, 3.5, { ease: 'snap', rLift: 24 }),
      again(kickLeft, 4, { ease: 'snap' }),
    ],
  },
} as const satisfies Record<string, DanceMove>
