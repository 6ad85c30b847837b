/*
 * Works out a dancer's expression for one moment from style, beat, energy and voice. It blends
 * from the neutral face towards that of the style, then lays blinks, dreamy moments and singing on
 * top. No state is kept, so the same input gives the same face again.
 */
import { clampUnit, wrap } from '@/dancer/moves/easing'
import type { DanceStyle } from '@/music/tags/danceStyle'

/** One dancer's expression. Sizes are in the units of the robot's figure. */
export interface DanceFace {
  eyeWidth: number
  eyeHeight: number
  /** The share of the eye that is closed. */
  eyelid: number
  /** Above 0 the brows plead, below they frown. */
  brows: number
  opening: number
  mouthWidth: number
  smile: number
  /** Their opacity. */
  cheeks: number
}

const face = (
  [eyeWidth, eyeHeight, eyelid, brows]: [number, number, number, number],
  [opening, mouthWidth, smile, cheeks]: [number, number, number, number],
): DanceFace => ({ eyeWidth, eyeHeight, eyelid, brows, opening, mouthWidth, smile, cheeks })

export const NEUTRAL_FACE = face([4.5, 5.8, 0, 0.15], [0.7, 7.5, 1, 0.17])

/** With all the energy there is. */
const styleFaces: Record<DanceStyle, DanceFace> = {
  groove: face([5, 6, 0.14, 0.35], [1, 9, 2.4, 0.5]),
  flow: face([5.8, 4, 0.28, 0.64], [1, 7, 1.4, 0.27]),
  rock: face([5.8, 5.5, 0.18, -0.82], [1.5, 11, -0.9, 0.36]),
  metal: face([6, 4.8, 0.24, -1], [2.4, 11.5, -1.6, 0.28]),
  rap: face([5.6, 4.5, 0.46, -0.36], [0.8, 8.5, 0.6, 0.23]),
  minor: face([4.8, 6, 0.34, 0.96], [0.8, 6, -1.8, 0.14]),
  salsa: face([5.9, 6, 0.18, 0.58], [1.5, 10.5, 2.15, 0.37]),
  electro: face([5.3, 4.5, 0.36, -0.48], [1.2, 8, 0.4, 0.27]),
  waltz: face([5.4, 5.5, 0.3, 0.65], [0.75, 8, 1.6, 0.32]),
  classical: face([5.5, 5.2, 0.32, 0.55], [0.7, 7.4, 1.5, 0.28]),
}

/**
 * `lerpFace` walks through these names, so a feature missing from the neutral face would not be
 * blended.
 */
const features = Object.keys(NEUTRAL_FACE) as (keyof DanceFace)[]

/**
 * Works on a copy; `danceFace` changes the result, and the shared faces must stay as they are.
 */
export function lerpFace(from: DanceFace, to: DanceFace, part: number): DanceFace {
  const between = { ...from }
  for (const feature of features) between[feature] += (to[feature] - from[feature]) * part
  return between
}

const loud = new Set<DanceStyle>(['rock', 'metal'])
const soft = new Set<DanceStyle>(['waltz', 'flow', 'classical'])

/** @param voice how much somebody sings in the music, 0 to 1 */
export function danceFace(style: DanceStyle, beat: number, energy: number, voice: number): DanceFace {
  const force = clampUnit(energy)
  const roars = loud.has(style)
  // Two syllables a beat, between 0.46 and 1.
  const syllable = 0.46 + 0.54 * Math.abs(Math.cos(2 * Math.PI * beat - 0.66))
  const swell = 0.5 + 0.5 * Math.sin(0.62 * Math.PI * beat)
  // A short spike: 1 where the wrapped beat is 0.16, gone an eighth of a beat to either side.
  const blink = Math.max(0, 1 - 8 * Math.abs(wrap(beat + 0.06, 8) - 0.16))
  // Peaks once in four beats, at beats 1, 5, 9. The fourth power keeps it brief: half a beat off
  // the peak, 0.25 is left.
  const dream = Math.max(0, Math.sin(((beat - 4) * Math.PI) / 2)) ** 4
  // Squaring and the higher floor keep a rapper's mouth between about 0.71 and 1.
  const articulation = style === 'rap' ? 0.63 + 0.37 * syllable ** 2 : syllable
  const singing = clampUnit(voice) * Math.min(1, 2.1 * force) * articulation
  // The style shows fully from an energy of about 0.42.
  const mood = Math.min(1, 2.4 * force)
  const shown = lerpFace(NEUTRAL_FACE, styleFaces[style], mood)
  // The strongest reason to close the eyes wins. Added up, the reasons could pass 1 and turn the
  // eye's height negative.
  shown.eyelid = Math.max(
    shown.eyelid,
    0.99 * blink * mood,
    singing * (roars ? 0.81 : 0.43),
    dream * force * (soft.has(style) ? 0.92 : 0.54),
  )
  shown.opening += singing * (roars ? 10.5 : style === 'rap' ? 6.5 : 8) * (0.72 + 0.28 * swell)
  // The mouth narrows by up to 49 % where the swell is low, so it changes between round and wide.
  shown.mouthWidth *= 1 - 0.49 * singing * (1 - swell)
  return shown
}
