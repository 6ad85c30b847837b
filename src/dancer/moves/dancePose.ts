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
