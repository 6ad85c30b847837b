/** The beat as it is heard at one moment. */
export interface DanceRhythm {
  bpm: number
  /** How sure the beat is, 0 to 1. */
  regularity: number
  /** 0 to 1 between two beats. */
  beatPhase: number
  meter: 3 | 4
  meterConfidence: number
  /** Beats since the bar began. */
  measurePhase: number
  beatInMeasure: number
  /** A pulse at the beginning of each bar. */
  downbeat: number
  /** A pulse with each hit. */
  accent: number
  /** The share of hits between the beats. */
  syncopation: number
  /** The share of bass hits that are beats. */
  bassOnBeat: number
  /** How many beats have a bass drum; absent until enough were heard. */
  fourOnFloor?: number
  /** A snare on every other beat. */
  halfTimeScore?: number
  /** Hits a second. */
  attackDensity: number
}
