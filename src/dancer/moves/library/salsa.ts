/*
 * Five moves of eight beats in which most of the work is in hips, feet and turn. The table reads
 * from start poses above it, and each move ends on a copy of its own at beat 8. Many poses have a
 * mirrored partner: the sides are swapped and the signs turned round. Whoever changes one of a
 * pair should change the other, or the move will limp to one side. A channel a key leaves out is
 * not kept from the key before.
 */
import { again, type DanceMove, key, snap } from '@/dancer/moves/library/moveKeys'

/**
 * Used by the spin alone, which stays at this angle until the loop ends.
 */
const TURN = 2 * Math.PI
/**
 * The right step is at -18, beyond the left at -2, and that is what crosses the feet. The second
 * half crosses them the other way, with 18 and 2 at beat 4. Beats 1 and 5 open them again in
 * between, and the turn changes its sign with each crossing.
 */
const stirStart = key(0, [-8, 13, -0.12], [2, 3.4, -1, -3.6], [-2, -18], {
  blush: 0.3,
  footwork: 1,
  rHeel: 1,
  turnAngle: -0.42,
})
/**
 * Beat 2 is this pose mirrored: arms 5.2, 1.2, -1.6, 1 become 1.6, -1, -5.2, -1.2, and hips, lean
 * and turn change their sign. The keys in between name no turn and a smaller hipY, so he passes
 * through the middle on his way across.
 */
const candleStart = key(0, [-9, 14, -0.14], [5.2, 1.2, -1.6, 1], [-12, 12], { blush: 0.35, turnAngle: -0.62 })
/**
 * Both arms stay here up to beat 3. From beat 4 the left one is written out and comes down, while
 * the right keeps -5.2 and -3.6 to the end.
 */
const behindHead = [5.2, 3.6, -5.2, -3.6] as const
/**
 * The eight comes from two channels at different speeds. hipX goes 0, -9, 0, 9, 0 in four beats,
 * while hipY is at 18 in the middle of them and at 5 at the end. The second round is wider, with
 * 12 to each side.
 */
const rollStart = key(0, [0, 8, 0], behindHead, [-14, 14], { blush: 0.4 })
/**
 * Before each kick the heel named is that of the other foot: right at beat 1 and the left leg
 * kicks at 2.5, left at beat 5 and the right one kicks at 6.5. The key at 7.2 brings the leg down
 * before the snap back to this pose.
 */
const shineStart = key(0, [-6, 12, -0.12], [3, 2.6, -0.8, 0], [-10, 6], { blush: 0.3, footwork: 1, lHeel: 1 })
/**
 * Names no turn, so the closing copy must add TURN. The wind-up goes to -0.45 at beat 1.8, and the
 * whirl from there to 2π at 5.5 is about 6.73 radians in 3.7 beats. The bounce at 6.4 keeps the
 * angle too, so only arms and body settle.
 */
const ceremony = key(0, [0, 8, 0], [2.4, 1, -2.4, -1], [-12, 12], { blush: 0.3, confidence: 0.6 })

export const salsa = {
  // Stirs coffee with his elbows while the feet cross themselves.
  'suzie-q': {
    style: 'salsa',
    durationBeats: 8,
    meter: 4,
    accentBeats: [0, 1, 2, 4, 5, 6],
    keys: [
      stirStart,
      snap(1, [8, 9, 0.12], [1, 3.6, -2, -3.4], [-22, 8], { blush: 0.3, footwork: 1, lHeel: 1, turnAngle: 0.2 }),
      snap(2, [-10, 14, -0.16], [2.6, 3.4, -1, -3.8], [-2, -20], {
        blush: 0.4,
        footwork: 1,
        rHeel: 1,
        turnAngle: -0.42,
      }),
      key(3.2, [0, 7, 0], [1.4, 3, -1.4, -3], [-10, 10], { blush: 0.3, footwork: 1 }),
      snap(4, [8, 13, 0.12], [1, 3.6, -2, -3.4], [18, 2], { blush: 0.4, footwork: 1, lHeel: 1, turnAngle: 0.42 }),
      snap(5, [-8, 9, -0.12], [2, 3.4, -1, -3.6], [-8, 22], { blush: 0.3, footwork: 1, rHeel: 1, turnAngle: -0.2 }),
      snap(6, [12, 16, 0.2], [1, 3.8, -5, -1.4], [20, 2], { blush: 0.55, footwork: 1, lHeel: 1, turnAngle: 0.42 }),
      again(stirStart, 8),
    ],
  },
  // Shows the way with a candle, to a party that is elsewhere.
  'cumbia-side': {
    style: 'salsa',
    durationBeats: 8,
    meter: 4,
    accentBeats: [0, 2, 4, 6],
    keys: [
      candleStart,
      key(1, [0, 5, 0], [3, 2.6, -3, -1], [-12, 12], { blush: 0.35 }),
      key(2, [9, 14, 0.14], [1.6, -1, -5.2, -1.2], [-12, 12], { blush: 0.35, turnAngle: 0.62 }),
      key(3.2, [0, 5, 0], [3, 1, -3, -2.6], [-12, 12], { blush: 0.35 }),
      key(4, [-12, 19, -0.22], [6, 0.4, -1, 2], [-12, 12], { blush: 0.5, turnAngle: -0.62 }),
      key(5.2, [0, 2, 0], [4, 2.6, -4, -2.6], [-12, 12], { blush: 0.35 }),
      key(6, [12, 19, 0.22], [1, -2, -6, -0.4], [-12, 12], { blush: 0.5, turnAngle: 0.62 }),
      again(candleStart, 8),
    ],
  },
  // The hips write an eight. The face knows nothing about it.
  'hip-roll-eight': {
    style: 'salsa',
    durationBeats: 8,
    meter: 4,
    accentBeats: [1, 3, 5, 7],
    keys: [
      rollStart,
      key(1, [-9, 13, 0.28], behindHead, [-14, 14], { blush: 0.45, head: -0.12, turnAngle: 0.2 }),
      key(2, [0, 18, 0], behindHead, [-14, 14], { blush: 0.4 }),
      key(3, [9, 13, -0.3], behindHead, [-14, 14], { blush: 0.45, head: 0.12, turnAngle: -0.2 }),
      key(4, [0, 5, 0], [4.4, 3, -5.2, -3.6], [-14, 14], { blush: 0.4 }),
      key(5, [-12, 15, 0.28], [2, -3.6, -5.2, -3.6], [-14, 14], { blush: 0.55, head: -0.2, turnAngle: 0.25 }),
      key(6, [0, 20, 0], [2, -3.6, -5.2, -3.6], [-14, 14], { blush: 0.45 }),
      key(7, [12, 15, -0.32], [3.6, 2, -5.2, -3.6], [-14, 14], { blush: 0.55, head: 0.2, turnAngle: -0.25 }),
      again(rollStart, 8),
    ],
  },
  // Every kick surprises the foot that made it.
  'mambo-shine': {
    style: 'salsa',
    durationBeats: 8,
    meter: 4,
    accentBeats: [0, 1, 2.5, 4, 5, 6.5],
    keys: [
      shineStart,
      snap(1, [6, 12, 0.12], [0.8, 0, -3, -2.6], [-6, 10], { blush: 0.3, footwork: 1, rHeel: 1 }),
      snap(2.5, [8, 6, 0.18], [4.8, 0.4, -2, -3.2], [-27, 4], { blush: 0.5, footwork: 1, lLift: 20 }),
      snap(4, [6, 13, 0.12], [0.8, 0, -3, -2.6], [-6, 10], { blush: 0.3, footwork: 1, rHeel: 1 }),
      snap(5, [-6, 13, -0.12], [3, 2.6, -0.8, 0], [-10, 6], { blush: 0.3, footwork: 1, lHeel: 1 }),
      snap(6.5, [-10, 4, -0.24], [2, 3.2, -6, -0.4], [-4, 28], { blush: 0.55, footwork: 1, rLift: 24 }),
      key(7.2, [0, 16, 0], [1.6, 2.6, -1.6, -2.6], [-8, 8], { blush: 0.4, footwork: 1 }),
      again(shineStart, 8, { ease: 'snap' }),
    ],
  },
  // Prepares with ceremony, whirls, and pretends that it was nothing.
  'spot-turn-spin': {
    style: 'salsa',
    durationBeats: 8,
    meter: 4,
    accentBeats: [2, 6],
    spinStunt: true,
    keys: [
      ceremony,
      key(1.8, [-14, 21, -0.2], [5.4, 0.6, 3, 0.6], [-12, 12], { blush: 0.3, confidence: 0.9, turnAngle: -0.45 }),
      key(5.5, [0, -3, 0.04], [6.6, 2.2, -6.6, -2.2], [-12, 12], {
        blush: 0.4,
        confidence: 1,
        lLift: 14,
        turnAngle: TURN,
      }),
      key(6.4, [8, 7, 0.14], [1.6, -3.8, -3.4, -3.8], [-12, 12], {
        ease: 'bounce',
        blush: 0.55,
        confidence: 0.9,
        turnAngle: TURN,
      }),
      again(ceremony, 8, { turnAngle: TURN }),
    ],
  },
} as const satisfies Record<string, DanceMove>
