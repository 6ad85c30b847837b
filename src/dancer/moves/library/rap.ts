/*
 * Seven moves as lists of poses, of four or eight beats, which the table at the end puts together
 * from the start poses, arm shapes and option objects above it. Options are merged by spreading,
 * and the later entry wins, so the order inside the braces matters. Each move ends with `again` on
 * its start pose at `durationBeats`. Channels that drift over a move, such as `travel` and
 * `turnAngle`, therefore have to find their way back by then.
 */
import { again, type DanceMove, free, key, type MoveKey, snap } from '@/dancer/moves/library/moveKeys'

const TURN = 2 * Math.PI
/**
 * Shared by the moves that are all about footwork. A key that wants another confidence must write
 * it after the spread: `{ ...feet, confidence: 0.5 }` gives 0.5, while the other way round would
 * give 0.8.
 */
const feet = { footwork: 1, confidence: 0.8 }

/**
 * The closing copy at beat 4 is reached from a bounce at 3.3, so the way back to this pose takes
 * 0.7 beats.
 */
const woahStart = key(0, [-8, 12, -0.12], [3.4, 2.2, -1.4, -2.4], [-10, 10], { head: -0.1, confidence: 0.4 })
/**
 * Reached by a snap from the wind-up at 1.4 and held until 2.75 by a linear copy. The copy takes
 * over head, nod and confidence too, so nothing moves during those 0.75 beats.
 */
const woahHit = snap(2, [6, 4, 0.04], [-0.4, -3.1, 0.4, 3.1], [-12, 12], { head: 0.18, nod: -0.06, confidence: 1 })

/**
 * Hips to the side and both steps are left `free`, so this pose doesn't fix where he stands. It
 * names neither nod nor turn, and the closing copy adds both: nod 0, and the whole turn reached at
 * beat 5.8. Beats 7 and 8 must repeat that TURN, or the spin would run backwards.
 */
const sturdyStart: MoveKey = key(0, [free, 8, 0], [1.1, 1.6, -1.1, -1.6], [free, free], {
  footwork: 1,
  confidence: 0.4,
})
/**
 * `travel` goes from -0.2 up to 0.22 at beat 3.5, stays there until 4.5, and comes back through
 * 0.08 and -0.08. It has to be at -0.2 again on beat 8, or he would jump sideways at each repeat.
 */
const griddyStart = key(0, [0, 8, 0], [1.2, 1.4, -1.2, -1.4], [-8, 8], { travel: -0.2, ...feet })
/**
 * The hops grow on each side: jump 15, 18 and 28 with the left leg kicking, then 15 and 34 with
 * the right. Between the early hops stand plain keys without a jump, at beats 1, 2 and 5, and
 * these bring him down. Without them he would go from one height straight to the next.
 */
const shootStart = key(0, [0, 13, 0], [1, 2.2, -1, -2.2], [-8, 8], { ...feet, confidence: 0.5 })
/**
 * Names a turn of 0 outright, so that the closing copy asks for it and the last swing, at -0.26,
 * ends facing forward. Confidence rises with the swings, 0.8, 0.8, 0.9 and 1, before it drops back
 * to 0.6.
 */
const millyStart = key(0, [-4, 10, -0.06], [1.2, 2.6, -2, -2.8], [-14, 14], { turnAngle: 0, confidence: 0.6 })
/**
 * The same arms in each key of the v-step. A change here changes the whole move.
 */
const newspaper = [1.6, 2.8, -1.4, -3] as const
/**
 * Both steps are 0 in this move; the feet are placed by `lGround` and `rGround` instead. Their
 * signs swap from key to key: -0.16 and 0.16 at beat 0.5, then 0.2 and -0.06 at 1.5. `travel`
 * rises to 0.16 at beat 3.5 and is back at -0.2 on beat 8.
 */
const vStepStart = key(0, [0, 9, 0], newspaper, [0, 0], { travel: -0.2, ...feet })
/**
 * The feet stay at -16 and 14 through the whole move, so the lean comes from hips and body alone:
 * -0.28, -0.2 and -0.32 to one side, then 0.16 to the other at beat 7.
 */
const windowStart = key(0, [-4, 10, -0.06], [3.4, -3, -1, -2], [-16, 14], { mic: 0.9, head: -0.06, confidence: 0.7 })

/**
 * What the three leans at beats 1, 3 and 5 have in common. Head and nod are written beside it
 * because they differ each time. The key at beat 7 doesn't use it, as it turns the other way, to
 * 0.22.
 */
const windowTilt = { mic: 0.95, turnAngle: -0.22, confidence: 0.9 }

/**
 * `satisfies` checks each entry against DanceMove but keeps the exact names as keys. A type
 * annotation of Record<string, DanceMove> would reduce them to any string, and a misspelt move
 * would no longer be noticed by the compiler.
 */
export const rap = {
  'drill-sturdy': {
    style: 'rap',
    durationBeats: 8,
    meter: 4,
    accentBeats: [1, 3, 5.5, 7],
    spinStunt: true,
    keys: [
      sturdyStart,
      snap(1, [-8, 26, -0.22], [4.4, 0.8, 5.1, 0.5], [-24, 8], { nod: 0.34, lHeel: 1, ...feet, confidence: 0.85 }),
      key(2, [0, 21, 0], [1.5, 1.4, -1.5, -1.4], [-8, 8], { nod: 0.16, jump: 8, ...feet, confidence: 0.7 }),
      snap(3, [8, 26, 0.22], [-5.1, -0.5, -4.4, -0.8], [-8, 24], { nod: 0.34, rHeel: 1, ...feet, confidence: 0.85 }),
      key(4, [0, 16, 0], [3.4, 2.2, -3.4, -2.2], [free, free], {
        nod: 0.05,
        jump: 14,
        lLift: 12,
        rLift: 12,
        footwork: 1,
        confidence: 0.9,
      }),
      key(5.8, [free, 6, 0.08], [4, 1.5, -4, -1.5], [-14, 14], {
        nod: -0.05,
        turnAngle: TURN,
        jump: 10,
        footwork: 1,
        confidence: 0.95,
      }),
      snap(7, [free, 16, -0.08], [1.8, 2.4, -1.8, -2.4], [-12, 12], {
        nod: 0.42,
        turnAngle: TURN,
        footwork: 1,
        confidence: 0.8,
      }),
      again(sturdyStart, 8, { nod: 0, turnAngle: TURN }),
    ],
  },
  // Skips past on his heels, then inspects the audience through goggles.
  'griddy-walk': {
    style: 'rap',
    durationBeats: 8,
    meter: 4,
    accentBeats: [0.5, 1.5, 2.5, 3.5, 4.5, 5.5, 6.5, 7.5],
    keys: [
      griddyStart,
      snap(0.5, [6, 17, 0.14], [3.6, 0.8, 2.6, 0.6], [-8, 22], { nod: 0.2, rHeel: 1, travel: -0.12, ...feet }),
      snap(1.5, [-6, 17, -0.14], [-2.6, -0.6, -3.6, -0.8], [-22, 8], { nod: 0.2, lHeel: 1, travel: -0.02, ...feet }),
      snap(2.5, [7, 20, 0.18], [4.4, 0.6, 3.4, 0.6], [-8, 24], { nod: 0.26, rHeel: 1, travel: 0.1, ...feet }),
      snap(3.5, [-7, 20, -0.18], [-3.4, -0.6, -4.4, -0.6], [-24, 8], { nod: 0.26, lHeel: 1, travel: 0.22, ...feet }),
      snap(4.5, [0, 3, 0], [5, -2, -5, 2], [-10, 10], { nod: -0.1, eyeGesture: 1, travel: 0.22, ...feet }),
      snap(5.5, [-14, 14, -0.2], [5, -2, -5, 2], [-10, 16], { eyeGesture: 1, rHeel: 1, travel: 0.08, ...feet }),
      snap(6.5, [14, 14, 0.2], [5, -2, -5, 2], [-16, 10], { eyeGesture: 1, lHeel: 1, travel: -0.08, ...feet }),
      again(griddyStart, 8),
    ],
  },
  // Winds up for something, forgets it, and stands there as if that had been it.
  'woah-hit': {
    style: 'rap',
    durationBeats: 4,
    meter: 4,
    accentBeats: [2],
    keys: [
      woahStart,
      key(1.4, [12, 18, 0.16], [2.4, -1.2, -3.8, -1.8], [-14, 14], { head: 0.14, nod: 0.15, confidence: 0.55 }),
      woahHit,
      again(woahHit, 2.75, { ease: 'linear' }),
      key(3.3, [-6, 15, -0.14], [1.8, 1.2, -1.8, -1.2], [-10, 10], { ease: 'bounce', nod: 0.25, confidence: 0.6 }),
      again(woahStart, 4),
    ],
  },
  // One leg hops, the other kicks; the last hop forgets to come down.
  'shoot-hop': {
    style: 'rap',
    durationBeats: 8,
    meter: 4,
    accentBeats: [0.5, 1.5, 2.5, 4.5, 5.5, 6.5],
    keys: [
      shootStart,
      snap(0.5, [5, 4, 0.12], [3.8, 1, -1.4, -3.2], [-22, 2], { jump: 15, lLift: 20, lShin: 0.25, ...feet }),
      key(1, [4, 18, 0.08], [1, 2.4, -1, -2.4], [-8, 2], { lLift: 10, lShin: 0.6, rHeel: 0.5, ...feet }),
      snap(1.5, [6, 3, 0.15], [4, 1, -1.6, -3.4], [-25, 2], { jump: 18, lLift: 22, lShin: 0.25, ...feet }),
      key(2, [4, 20, 0.08], [1, 2.4, -1, -2.4], [-8, 2], { lLift: 10, lShin: 0.6, rHeel: 0.5, ...feet }),
      snap(2.5, [8, 0, 0.2], [6, 0.4, -3.4, -2.6], [-28, 2], { jump: 28, lLift: 24, lShin: 0.25, ...feet }),
      key(3.4, [0, 24, 0], [0.6, 1.2, -0.6, -1.2], [-8, 8], feet),
      snap(4.5, [-5, 4, -0.12], [1.4, 3.2, -3.8, -1], [-2, 22], { jump: 15, rLift: 20, rShin: -0.25, ...feet }),
      key(5, [-4, 18, -0.08], [1, 2.4, -1, -2.4], [-2, 8], { rLift: 10, rShin: -0.6, lHeel: 0.5, ...feet }),
      snap(5.5, [-8, 12, -0.24], [3.6, 2.4, -1.4, 2.6], [-2, 27], { rLift: 22, rShin: -0.25, ...feet }),
      snap(6.5, [-8, 0, -0.2], [3.4, 2.6, -6, -0.4], [-2, 28], { jump: 34, rLift: 24, rShin: -0.25, ...feet }),
      again(shootStart, 8, { ease: 'snap' }),
    ],
  },
  // Wipes an invisible table, and is bored by it.
  'milly-rock': {
    style: 'rap',
    durationBeats: 8,
    meter: 4,
    accentBeats: [1, 3, 5, 7],
    keys: [
      millyStart,
      snap(1, [10, 17, 0.16], [0.6, 3, -4.6, -0.8], [-14, 14], { nod: 0.22, turnAngle: 0.26, confidence: 0.8 }),
      key(2, [4, 9, 0.04], [1.6, 1.6, -1.2, -3.4], [-14, 14], { turnAngle: 0.1, confidence: 0.6 }),
      snap(3, [-10, 17, -0.16], [4.6, 0.8, -0.6, -3], [-14, 14], { nod: 0.22, turnAngle: -0.26, confidence: 0.8 }),
      key(4, [-4, 9, 0], [2.4, 3.4, -1.4, -1.6], [-14, 14], { confidence: 0.6 }),
      snap(5, [13, 20, 0.22], [0.4, 3.4, -5.4, 0.8], [-14, 14], { nod: 0.3, turnAngle: 0.26, confidence: 0.9 }),
      key(6, [4, 6, 0], [1, 2.4, -2.6, -3.6], [-14, 14], { confidence: 0.7 }),
      snap(7, [-14, 22, -0.24], [5.4, -1, 1, -2], [-14, 14], { nod: 0.34, turnAngle: -0.26, confidence: 1 }),
      again(millyStart, 8),
    ],
  },
  // The feet write a letter; the rest of him reads the newspaper.
  'cwalk-vstep': {
    style: 'rap',
    durationBeats: 8,
    meter: 4,
    accentBeats: [0.5, 1.5, 2.5, 3.5, 5, 7],
    keys: [
      vStepStart,
      snap(0.5, [0, 12, 0], newspaper, [0, 0], { lGround: -0.16, rGround: 0.16, lHeel: 1, travel: -0.16, ...feet }),
      snap(1.5, [0, 8, 0], newspaper, [0, 0], { lGround: 0.2, rGround: -0.06, rHeel: 1, travel: -0.06, ...feet }),
      snap(2.5, [0, 12, 0], newspaper, [0, 0], { lGround: -0.18, rGround: 0.18, rHeel: 1, travel: 0.06, ...feet }),
      snap(3.5, [0, 8, 0], newspaper, [0, 0], { lGround: 0.06, rGround: -0.2, lHeel: 1, travel: 0.16, ...feet }),
      snap(5, [0, 15, 0], newspaper, [0, 0], { lGround: -0.26, rGround: 0.26, nod: 0.14, travel: 0.1, ...feet }),
      snap(7, [0, 8, 0], newspaper, [0, 0], { lGround: 0.2, rGround: -0.2, nod: -0.08, travel: -0.12, ...feet }),
      again(vStepStart, 8),
    ],
  },
  // Hangs out of a car window, bored, with a microphone.
  'shoulder-lean': {
    style: 'rap',
    durationBeats: 8,
    meter: 4,
    accentBeats: [1, 3, 5, 7],
    keys: [
      windowStart,
      snap(1, [-16, 18, -0.28], [4, -3.9, -1.2, -2.4], [-16, 14], { ...windowTilt, head: -0.2, nod: 0.2 }),
      snap(3, [-12, 13, -0.2], [4.2, -3, -1.2, -2.4], [-16, 14], { ...windowTilt, head: -0.1, nod: -0.06 }),
      snap(5, [-18, 21, -0.32], [4.6, -3.9, -1.2, -2.4], [-16, 14], { ...windowTilt, head: -0.22, nod: 0.32 }),
      snap(7, [9, 12, 0.16], [2.6, -3.6, -1, -2], [-16, 14], {
        mic: 0.9,
        head: 0.16,
        turnAngle: 0.22,
        confidence: 0.8,
      }),
      again(windowStart, 8),
    ],
  },
} as const satisfies Record<string, DanceMove>
