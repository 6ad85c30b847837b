import { again, type DanceMove, key, snap } from '@/dancer/moves/library/moveKeys'

const TURN = 2 * Math.PI
const discoStart = key(0, [0, 10, 0], [1.6, -3.6, -1.6, 3.6], [-18, 18], { confidence: 0.5 })
const rollingStart = key(0, [0, 14, 0], [1, 3, -1, -3.8], [-14, 14], { confidence: 0.4 })
const caught = snap(3, [8, 4, 0.16], [5.6, -2.6, -3.6, 3.9], [-14, 14], { nod: -0.12, confidence: 1 })
const caughtAgain = snap(7, [-10, 8, -0.2], [3.6, -3.9, -3.6, -3.9], [-14, 14], { nod: -0.16, confidence: 1 })
const heelStart = key(0, [0, 8, 0], [1.4, 1.6, -1.4, -1.6], [-8, 8], { footwork: 1, confidence: 0.5 })
const report = key(4.4, [0, -2, 0], [-0.8, 0, -6.4, -2.8], [2, -2], { footwork: 1, confidence: 1, turnAngle: TURN })
const kneesStart = key(0, [-6, 12, -0.1], [3.4, 0.8, 2, 0.6], [-10, 10], { footwork: 1, turnAngle: -0.22 })

export const groove = {
  // Points at a star, then at his shoe. The shoe wins.
  'disco-point': {
    style: 'groove',
    durationBeats: 8,
    meter: 4,
    accentBeats: [1, 3, 5, 7],
    keys: [
      discoStart,
      snap(1, [-10, 3, 0.16], [1.8, -3.6, -6.2, 0], [-18, 18], { head: 0.14, turnAngle: 0.25, confidence: 0.9 }),
      snap(3, [6, 19, -0.16], [1.8, -3.6, 3.8, 0.4], [-18, 18], { head: -0.16, turnAngle: -0.25, confidence: 0.7 }),
      snap(5, [-12, 0, 0.22], [1.8, -3.6, -6.8, 0.2], [-18, 18], { head: 0.2, turnAngle: 0.25, confidence: 1 }),
      snap(7, [8, 24, -0.24], [1.8, -3.6, 4.4, 0.8], [-18, 18], { head: -0.24, turnAngle: -0.25, confidence: 0.6 }),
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
      key(1.4, [-8, 19, -0.14], [4.4, 0.6, 2.4, 0.6], [-12, 12], { footwork: 1, confidence: 0.7, turnAngle: -0.4 }),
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
      snap(2, [8, 5, 0.2], [-1.6, -0.6, -4, -0.8], [-28, 8], { lLift: 22, footwork: 1, turnAngle: 0.22 }),
      snap(4, [6, 14, 0.1], [-2, -0.6, -3.4, -0.8], [-10, 10], { footwork: 1, turnAngle: 0.22 }),
      snap(6, [-10, 6, -0.26], [5, 0.8, 1.6, 0.6], [-8, 28], { rLift: 24, footwork: 1, turnAngle: -0.22 }),
      again(kneesStart, 8),
    ],
  },
} as const satisfies Record<string, DanceMove>
