import type { DancePose } from '@/dancer/moves/dancePose'
import { smootherStep, wrap } from '@/dancer/moves/easing'

interface ArmDance {
  beatsPerKey: number
  /** `lUpper`, `lFore`, `rUpper`, `rFore`, `nod`, `head`. */
  keys: readonly (readonly [number, number, number, number, number, number])[]
}

/** What arms and head do over and over while the rest of the body dances something else. */
const dancerArmDances = {
  rapSwagNod: {
    beatsPerKey: 1,
    keys: [
      [0.848, 1.88, -2.596, -3.133, -0.07, 0],
      [1.06, 1.88, -2.384, -1.723, 0.279, 0],
    ],
  },
  robotArms: {
    beatsPerKey: 1,
    keys: [
      [3.497, 2.819, 0, -2.819, 0, 0.22],
      [3.497, 2.819, 0, -2.819, 0, 0.22],
      [0, 2.819, -3.497, -2.819, 0, -0.22],
      [0, 2.819, -3.497, -2.819, 0, -0.22],
    ],
  },
  armWave: {
    beatsPerKey: 0.5,
    keys: [
      [5.775, -1.732, -3.656, -0.577, 0, 0],
      [4.345, 1.155, -4.98, 0.962, 0, 0],
      [3.656, 0.577, -5.775, 1.732, 0, 0],
      [4.98, -0.962, -4.345, -1.155, 0, 0],
    ],
  },
} as const satisfies Record<string, ArmDance>

const channels = ['lUpper', 'lFore', 'rUpper', 'rFore', 'nod', 'head'] as const

/** Puts arms and head of the pose where the arm dance has them. */
export function sampleArmDance(
  pose: DancePose,
  name: keyof typeof dancerArmDances,
  beat: number,
  energy: number,
): void {
  const { beatsPerKey, keys }: ArmDance = dancerArmDances[name]
  const at = beat / beatsPerKey
  const key = Math.floor(at)
  const from = keys[wrap(key, keys.length)]!
  const to = keys[wrap(key + 1, keys.length)]!
  const done = smootherStep(at - key)
  for (const [i, channel] of channels.entries()) pose[channel] = (from[i]! + (to[i]! - from[i]!) * done) * energy
}
