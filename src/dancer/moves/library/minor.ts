/*
 * Three slow moves of eight beats with few keys and no snaps, so that one pose flows into the next
 * at the default ease. Each begins with a named pose and ends on its copy at beat 8.
 */
import { again, type DanceMove, free, key } from '@/dancer/moves/library/moveKeys'

/**
 * The arms have the same four values at beats 0, 4 and 8. Only the body rocks round them, with
 * hipX from -14 to 14 and back.
 */
const embrace = key(0, [-14, 10, -0.2], [-0.6, -3.8, 0.6, 3.8], [-10, 10], { head: -0.2, nod: 0.2, glow: 0.5 })
const puddle = key(0, [-12, 9, -0.12], [0.2, -0.8, -0.2, 0.8], [-10, 10], { nod: 0.4, glow: 0.45 })
/**
 * `free` keeps the place of hipX in the tuple without setting it. The turn is named as 0 because
 * he goes half round to π, stays there from beat 3 to 4.8, and comes back the same way.
 */
const farewell = key(0, [free, 6, -0.06], [0.6, 0.8, -0.6, -0.8], [-10, 10], { nod: 0.18, turnAngle: 0, glow: 0.45 })

export const minor = {
  // Rocks a heart to sleep. It is his own.
  'heart-hold-sway': {
    style: 'minor',
    durationBeats: 8,
    meter: 4,
    accentBeats: [2, 6],
    keys: [
      embrace,
      key(4, [14, 15, 0.2], [-0.6, -3.8, 0.6, 3.8], [-10, 10], { head: 0.22, nod: 0.3, glow: 0.7, turnAngle: 0.24 }),
      again(embrace, 8),
    ],
  },
  // Walks round puddles, because nobody called.
  'rain-step': {
    style: 'minor',
    durationBeats: 8,
    meter: 4,
    accentBeats: [2, 6],
    keys: [
      puddle,
      key(2, [12, 14, 0.18], [0.4, -0.8, -0.4, 0.8], [-14, 14], { nod: 0.5, glow: 0.4 }),
      key(6, [-4, 5, -0.06], [0.2, -0.8, -3.2, -2.4], [-10, 14], { nod: -0.16, glow: 0.6 }),
      again(puddle, 8),
    ],
  },
  // Looks away, so that nobody sees it.
  'turn-away-gaze': {
    style: 'minor',
    durationBeats: 8,
    meter: 4,
    accentBeats: [3.5],
    keys: [
      farewell,
      key(3, [free, 9, 0.04], [1, 1.2, -1, -1.2], [-8, 8], { nod: 0.24, turnAngle: Math.PI, glow: 0.35 }),
      key(4.8, [free, 9, -0.04], [1, 1.2, -1, -1.2], [-8, 8], { nod: 0.24, turnAngle: Math.PI, glow: 0.35 }),
      again(farewell, 8),
    ],
  },
} as const satisfies Record<string, DanceMove>
