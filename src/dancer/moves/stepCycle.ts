/*
 * Holds one walking cycle as a table and reads it at any fraction by going straight from one row
 * to the next. The 33 rows bound 32 steps. The cycle is held at its ends and not wrapped, since
 * the slide finishes far from where it began.
 */
import { clampUnit } from '@/dancer/moves/easing'

/** Slides are fractions of the way that the dancer has, the rest is in units of the figure. */
interface StepCycleSample {
  /**
   * Falls from 0.5 in the first row to -0.5 in the last, which is one whole width of the way.
   */
  travel: number
  lGround: number
  rGround: number
  lHeel: number
  rHeel: number
  lLift: number
  rLift: number
  hipY: number
}

/** Walking forwards and getting backwards, in 32 equal steps of time; the columns are those of `StepCycleSample`. */
export const stepCycleKeys: readonly (readonly [number, number, number, number, number, number, number, number])[] = [
  [0.5, 0.135, 0.087, 0, 0.614, 0, 0, 4.927],
  [0.483, 0.103, 0.104, 0, 0.597, 0, 0, 4.876],
  [0.466, 0.057, 0.121, 0.112, 0.604, 0, 0, 4.384],
  [0.449, 0.013, 0.138, 0.31, 0.596, 0, 0, 3.906],
  [0.427, -0.032, 0.16, 0.62, 0.549, 0.102, 0, 3.691],
  [0.4, -0.07, 0.187, 0.947, 0.43, 0.128, 0, 3.899],
  [0.371, -0.053, 0.213, 0.949, 0.197, 0, 0, 4.468],
  [0.342, -0.027, 0.218, 0.88, 0.009, 0, 0, 5.42],
  [0.309, 0.007, 0.191, 0.864, 0, 0, 0, 5.751],
  [0.279, 0.035, 0.157, 0.848, 0, 0, 0, 4.89],
  [0.254, 0.06, 0.102, 0.809, 0.04, 0, 0, 4.165],
  [0.229, 0.085, 0.036, 0.745, 0.225, 0, 0.005, 3.729],
  [0.202, 0.111, -0.032, 0.657, 0.567, 0, 0, 3.569],
  [0.171, 0.139, -0.09, 0.508, 0.937, 0, 0.018, 3.735],
  [0.136, 0.173, -0.1, 0.286, 1, 0, 0, 3.809],
  [0.1, 0.199, -0.065, 0.077, 1, 0.308, 0, 3.402],
  [0.063, 0.137, -0.029, 0, 1, 0.031, 0, 4.058],
  [0.032, 0.104, 0.003, 0, 1, 0.035, 0, 3.941],
  [0.002, 0.057, 0.033, 0.02, 0.997, 0.025, 0, 3.584],
  [-0.027, 0.008, 0.061, 0.181, 0.951, 0.078, 0, 3.11],
  [-0.057, -0.038, 0.091, 0.42, 0.877, 0.059, 0, 2.846],
  [-0.091, -0.083, 0.125, 0.709, 0.776, 0.1, 0, 2.804],
  [-0.127, -0.12, 0.16, 0.984, 0.582, 0.23, 0, 2.975],
  [-0.168, -0.122, 0.198, 1, 0.253, 0, 0.063, 3.384],
  [-0.208, -0.088, 0.214, 0.952, 0.013, 0, 0.352, 4.453],
  [-0.253, -0.043, 0.184, 0.92, 0, 0, 0.246, 5.319],
  [-0.291, -0.004, 0.155, 0.904, 0, 0, 0.168, 4.516],
  [-0.324, 0.028, 0.101, 0.857, 0.052, 0, 0.156, 3.646],
  [-0.355, 0.058, 0.03, 0.801, 0.265, 0, 0.126, 3.114],
  [-0.385, 0.087, -0.038, 0.695, 0.573, 0, 0.198, 3.034],
  [-0.42, 0.12, -0.094, 0.573, 0.914, 0, 0.191, 3.503],
  [-0.459, 0.157, -0.121, 0.373, 1, 0, 0.257, 4.047],
  [-0.5, 0.195, -0.091, 0.1, 1, 0.192, 0, 3.858],
]

/** @param fraction of the whole cycle */
export function sampleStepCycle(fraction: number): StepCycleSample {
  // Clamping comes before the row is chosen, so the index stays between 0 and 32.
  const at = clampUnit(fraction) * 32
  const row = Math.floor(at)
  const from = stepCycleKeys[row]!
  // At fraction 1 the row is 32 and has no successor. The cap makes both rows the same, and the
  // last row comes out unchanged.
  const to = stepCycleKeys[Math.min(row + 1, 32)]!
  // Fraction 0.046875 gives 1.5, half way between rows 1 and 2, so `travel` is 0.483 + (0.466 -
  // 0.483) * 0.5 = 0.4745.
  const column = (i: number) => from[i]! + (to[i]! - from[i]!) * (at - row)
  // The numbers must follow the order of the table's columns. As each column is a plain number,
  // the types would not notice two that were swapped.
  return {
    travel: column(0),
    lGround: column(1),
    rGround: column(2),
    lHeel: column(3),
    rHeel: column(4),
    lLift: column(5),
    rLift: column(6),
    hipY: column(7),
  }
}
