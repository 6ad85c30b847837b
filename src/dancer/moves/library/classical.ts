/*
 * Holds the classical and waltz moves as lists of keys, each placed on a beat between 0 and the
 * move's `durationBeats`. Every list opens with a named start key and closes with `again` of that
 * key on the last beat, so a repeat begins where the round before it ended. A start key is
 * therefore used twice, and a change to it moves both ends of its move.
 */
import { again, type DanceMove, key, snap } from '@/dancer/moves/library/moveKeys'

/**
 * A whole turn in radians. It faces the same way as 0, so a move may end on it and start over
 * without turning back.
 */
const TURN = 2 * Math.PI
const upbeat = key(0, [0, 0, 0], [6.2, -0.6, -5.4, -1.6], [-12, 12], { head: 0.1, nod: -0.16 })
const noble = key(0, [0, 3, 0], [2.4, 0.8, -2.4, -0.8], [-6, 6], { head: 0 })
/**
 * Has no `turnAngle` of its own; the closing key adds `TURN`. Between beats 1.5 and 5.5 the angle
 * goes from -0.35 to 6.28, about 6.63 radians in four beats.
 */
const pirouetteStart = key(0, [0, 5, 0], [2.8, 0.8, -2.8, -0.8], [-8, 8])
/**
 * Starts at `footwork` 0.7, and the two keys between go up to 1.
 */
const lift = key(0, [0, 4, 0], [1.4, 0.6, -1.4, -0.6], [-12, 12], { footwork: 0.7 })
/**
 * The angle swings from -0.35 through 0 to 0.35 and back within two bars of three, so this turn
 * needs no `TURN` to close.
 */
const whiskStart = key(0, [-10, 12, -0.14], [3.4, 1.1, -3.2, -1.3], [-18, 8], { turnAngle: -0.35 })

/**
 * `satisfies` checks each move but keeps the exact names, which the library's key type is made
 * from.
 */
export const classical = {
  // Suffers under an orchestra that isn't there.
  'maestro-conduct': {
    style: 'classical',
    durationBeats: 8,
    meter: 4,
    accentBeats: [0, 2, 4, 6],
    keys: [
      upbeat,
      snap(2, [-9, 15, -0.18], [1.4, 2.8, -5.6, 1], [-12, 12], { head: -0.2, nod: 0.3 }),
      snap(4, [12, 8, 0.24], [5.6, 1.8, -3.4, 0.2], [-12, 12], { head: 0.22, nod: 0.1 }),
      snap(6, [-2, 27, -0.06], [3, -3.4, -3, 3.4], [-12, 12], { head: -0.1, nod: 0.62 }),
      again(upbeat, 8),
    ],
  },
  // All dignity on one leg. It wobbles; he saves it.
  'arabesque-balance': {
    style: 'classical',
    durationBeats: 8,
    meter: 4,
    accentBeats: [2, 6],
    keys: [
      noble,
      key(2, [-10, 3, -0.3], [4.6, 0, -3.4, -0.4], [0, 28], { rLift: 24, head: -0.1, turnAngle: -0.32 }),
      key(4, [9, 12, 0.2], [6.6, -1.4, -1, 3], [-8, 12], { rLift: 8, head: 0.24, turnAngle: 0 }),
      key(6, [12, 0, 0.28], [3.6, 0.4, -5.4, 0], [-28, 0], {
        ease: 'bounce',
        lLift: 24,
        head: 0.16,
        turnAngle: 0.32,
      }),
      again(noble, 8),
    ],
  },
  // A musical box that takes itself seriously.
  'pirouette-glide': {
    style: 'classical',
    durationBeats: 8,
    meter: 4,
    accentBeats: [1.5, 5.5],
    spinStunt: true,
    keys: [
      pirouetteStart,
      key(1.5, [-6, 20, -0.1], [4, 0.6, 2.4, 0.4], [-8, 8], { nod: 0.1, turnAngle: -0.35 }),
      key(5.5, [0, -3, 0], [6.8, 2.4, -6.8, -2.4], [0, -4], { rLift: 24, rShin: -0.7, nod: -0.12, turnAngle: TURN }),
      key(6.5, [0, 22, 0.06], [3.4, -0.6, -3.4, 0.6], [-8, 8], { ease: 'bounce', nod: 0.5, turnAngle: TURN }),
      again(pirouetteStart, 8, { nod: 0, turnAngle: TURN }),
    ],
  },
  // A lift with manners: ground floor, please, and now the roof.
  'ballet-plie-releve': {
    style: 'classical',
    durationBeats: 8,
    meter: 4,
    accentBeats: [2, 5.5],
    keys: [
      lift,
      key(2, [0, 29, 0], [3.2, -1, -3.2, 1], [-12, 12], { nod: 0.14, footwork: 1 }),
      key(5.5, [0, -3, 0], [6.4, 2.2, -7, -1.8], [-12, 12], { nod: -0.16, lHeel: 1, rHeel: 1, footwork: 1 }),
      again(lift, 8),
    ],
  },
  // Turns a lady out of the way of a passing tray.
  'waltz-whisk': {
    style: 'waltz',
    durationBeats: 6,
    meter: 3,
    accentBeats: [0, 3],
    keys: [
      whiskStart,
      key(1.5, [0, -2, 0], [4.4, 0.9, -4.4, -0.9], [-8, 14], { turnAngle: 0 }),
      key(2.5, [10, -1, 0.12], [4.2, 1, -4, -1.1], [10, 14], { turnAngle: 0.35 }),
      key(3, [10, 12, 0.14], [3.2, 1.3, -3.4, -1.1], [-8, 18], { turnAngle: 0.35 }),
      key(4.5, [0, -2, 0], [4.4, 0.9, -4.4, -0.9], [-14, 8], { turnAngle: 0 }),
      again(whiskStart, 6),
    ],
  },
} as const satisfies Record<string, DanceMove>
