/*
 * Four eight-beat moves as plain data, each a list of poses in beat order. Poses that come back
 * stand as constants above the table, and `again` copies them to a later beat. Each move closes at
 * beat 8 on a copy of its first pose, so the repeat starts where the last round ended. A copy
 * loses the ease of its source, so one that must snap or hold says so itself.
 */
import { again, type DanceMove, key, snap } from '@/dancer/moves/library/moveKeys'

/**
 * Facing after a whole turn is the same as at 0, so a spin may end its loop here instead of
 * turning back.
 */
const TURN = 2 * Math.PI
/**
 * The left arm keeps these two values up to beat 5, so only the right one points: its upper value
 * goes -1.6, -6.6, 0.6, -7.
 */
const discoStart = key(0, [0, 10, 0], [1.8, -3.6, -1.6, 3.6], [-18, 14], { confidence: 0.5 })
const rollingStart = key(0, [0, 14, 0], [1, 3, -1, -3.8], [-14, 14], { confidence: 0.4 })
/**
 * The freeze is two equal poses in a row: this one at beat 3 and its copy at beat 4. A value
 * changed here changes both ends of the hold.
 */
const caught = snap(3, [8, 4, 0.16], [5.6, -2.6, -3.6, 3.9], [-14, 14], { nod: -0.12, confidence: 1 })
const caughtAgain = snap(7, [-10, 8, -0.2], [3.6, -3.9, -3.6, -3.9], [-14, 14], { nod: -0.16, confidence: 1 })
const heelStart = key(0, [0, 8, 0], [1.4, 1.6, -1.4, -1.6], [-8, 8], { footwork: 1, confidence: 0.5 })
/**
 * The wind-up at beat 1.4 stands at -0.4, so the spin covers about 6.68 radians in three beats.
 * heelStart names no turn, so its closing copy has to add TURN, or he would unwind on the way to
 * beat 8.
 */
const report = key(4.4, [0, -2, 0], [-0.8, 0, -4.8, -3.9], [2, -2], { footwork: 1, confidence: 1, turnAngle: TURN })
const kneesStart = key(0, [-6, 13, -0.1], [1, -0.6, -3.4, -2.6], [-10, 10], { footwork: 1, turnAngle: -0.22 })

export const groove = {
  // Points at a star, then at his shoe. The shoe wins.
  'disco-point': {
    style: 'groove',
    durationBeats: 8,
    meter: 4,
    accentBeats: [1, 3, 5, 7],
    keys: [
      discoStart,
      snap(1, [-8, 2, -0.16], [1.8, -3.6, -6.6, 0], [-18, 14], { head: 0.14, turnAngle: 0.25, confidence: 0.9 }),
      snap(3, [6, 20, 0.2], [1.8, -3.6, 0.6, 0], [-18, 14], { head: 0.2, turnAngle: 0.1, confidence: 0.7 }),
      snap(5, [-12, -2, -0.24], [1.8, -3.6, -7, 0.2], [-18, 14], { head: -0.2, turnAngle: -0.25, confidence: 1 }),
      snap(7, [10, 27, 0.28], [4.6, -0.6, 0.8, 0], [-18, 14], { head: 0.24, turnAngle: 0.25, confidence: 0.6 }),
      again(discoStart, 8),
    ],
  },
  // Rolls his hands, and freezes as if caught.
  'funk-lock-roll': {
    style: 'groove',
    durationBeats: 8,
    meter: 4,
    accentBeats: [3, 7],
    keys: [
      rollingStart,
      key(1, [4, 19, 0.06], [1.6, 3.8, -1, -2.6], [-14, 14], { nod: 0.16, confidence: 0.5 }),
      key(2, [-4, 14, -0.06], [1, 2.6, -1.6, -3.8], [-14, 14], { nod: 0.06, confidence: 0.5 }),
      caught,
      again(caught, 4, { ease: 'linear' }),
      key(5, [0, 20, 0], [1, 3, -1, -3.8], [-14, 14], { nod: 0.2, confidence: 0.5 }),
      key(6.2, [-4, 6, -0.08], [1.6, 3.8, -1, -2.6], [-14, 14], { jump: 14, nod: 0.06, confidence: 0.5 }),
      caughtAgain,
      again(rollingStart, 8, { ease: 'snap' }),
    ],
  },
  // Once round on his heel, and reports for duty.
  'heel-spin-salute': {
    style: 'groove',
    durationBeats: 8,
    meter: 4,
    accentBeats: [4.5],
    spinStunt: true,
    keys: [
      heelStart,
      key(1.4, [-8, 19, -0.14], [4.4, 0.6, -0.4, -2], [-12, 12], {
        rHeel: 1,
        footwork: 1,
        confidence: 0.7,
        turnAngle: -0.4,
      }),
      report,
      again(report, 6.4, { ease: 'linear' }),
      again(heelStart, 8, { turnAngle: TURN }),
    ],
  },
  // Kicks at a pigeon, misses, and kicks at it behind him.
  'charleston-groove': {
    style: 'groove',
    durationBeats: 8,
    meter: 4,
    accentBeats: [0, 2, 4, 6],
    keys: [
      kneesStart,
      snap(2, [8, 4, 0.2], [0.6, -0.4, -5.2, -0.8], [-28, 8], { lLift: 24, footwork: 1, turnAngle: 0.22 }),
      snap(4, [6, 15, 0.1], [3.4, 2.6, -1, 0.6], [-10, 10], { footwork: 1, turnAngle: 0.22 }),
      snap(6, [-10, 4, -0.26], [5.6, 0.8, -0.6, 0.4], [-8, 28], { rLift: 24, footwork: 1, turnAngle: -0.22 }),
      again(kneesStart, 8),
    ],
  },
} as const satisfies Record<string, DanceMove>
