import { clampUnit } from '@/dancer/moves/easing'

/** From this level on a frame counts as sound. */
export const AUDIBLE_LEVEL = 0.003

/** How much louder each range became since the last reading. */
interface DanceOnsets {
  bass: number
  mid: number
  treble: number
}

/** What the sound is made of; frames that know only a level carry nothing but four zeros. */
export interface SoundCharacter {
  bass: number
  mid: number
  treble: number
  vocal: number
  subBass?: number
  midBass?: number
  spectralFlatness?: number
  spectralCentroid?: number
  spectralRolloff?: number
  transientCrest?: number
  vocalPresence?: number
}

/** One reading of the music that the dancers hear. */
export interface DanceAudioFrame {
  /** Grows with every change of the source: what was learnt from the one before is void. */
  sourceRevision: number
  level: number
  /** From a receiver's statistics, where the audio graph hears nothing. */
  levelOnly?: boolean
  /** How strongly something begins just now. */
  flux: number
  onsets?: DanceOnsets
  character: SoundCharacter
  /** 0: one tone, 1: noise; absent in silence. */
  spectralEntropy?: number
  /** The weights of the twelve pitch classes from C on, on the few frames that looked for them. */
  chroma?: readonly number[]
}

/** How strongly something begins in a frame, 0 to 1. */
export function hitStrength({ flux, onsets }: Pick<DanceAudioFrame, 'flux' | 'onsets'>): number {
  const { bass = 0, mid = 0, treble = 0 } = onsets ?? {}
  return Math.max(clampUnit(flux), 0.52 * clampUnit(bass) + 0.3 * clampUnit(mid) + 0.18 * clampUnit(treble))
}
