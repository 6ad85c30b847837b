import { smootherStep } from '@/dancer/moves/easing'

/**
 * What a key of a move may set. Lengths are in the units of the robot's figure, angles in radians and clockwise, and
 * "l" is the left side of the screen while the dancer faces it.
 */
export const dancerChannels = [
  'hipX',
  'hipY',
  'lean',
  'head',
  'nod',
  'lUpper',
  'lFore',
  'rUpper',
  'rFore',
  'lStep',
  'rStep',
  'lLift',
  'rLift',
  'lShin',
  'rShin',
  'lGround',
  'rGround',
  'lHeel',
  'rHeel',
  'footwork',
  'travel',
  'jump',
  'mic',
  'eyeGesture',
  'lHorns',
  'rHorns',
  'confidence',
  'blush',
  'glow',
] as const

export type DancerChannel = (typeof dancerChannels)[number]

/**
 * One dancer at one moment. `turnX` and `turnZ` are cosine and sine of the way it faces, (1, 0) towards the viewer;
 * `flipX` and `flipY` those of its turn head over heels.
 */
export type DancePose = Record<DancerChannel | 'turnX' | 'turnZ' | 'flipX' | 'flipY', number>

/** Standing still and facing the viewer. */
export const NEUTRAL_POSE: Readonly<DancePose> = {
  ...(Object.fromEntries(dancerChannels.map((channel) => [channel, 0])) as Record<DancerChannel, number>),
  glow: 0.55,
  turnX: 1,
  turnZ: 0,
  flipX: 1,
  flipY: 0,
}

const fields = Object.keys(NEUTRAL_POSE) as (keyof DancePose)[]

export function setTurn(pose: DancePose, angle: number): void {
  pose.turnX = Math.cos(angle)
  pose.turnZ = Math.sin(angle)
}

/** The weights add up to 1. Two that face opposite ways meet facing the viewer. */
export function blendPoses(entries: readonly { pose: DancePose; weight: number }[]): DancePose {
  const blend = { ...NEUTRAL_POSE }
  for (const field of fields) {
    blend[field] = 0
    for (const { pose, weight } of entries) blend[field] += weight * pose[field]
  }
  const { turnX, turnZ } = blend
  const length = Math.hypot(turnX, turnZ)
  const certain = smootherStep(length / 0.32)
  blend.turnX = length > 0 ? 1 + (turnX / length - 1) * certain : 1
  blend.turnZ = length > 0 ? (turnZ / length) * certain : 0
  return blend
}
