import type { DanceStyle } from '@/music/tags/danceStyle'

/** A style, and since when it is danced. */
export interface StyleClockEntry {
  style: DanceStyle
  /** The whole beat at which it took over. */
  startBeat: number
  /** The energy at the beginning of the phrase: it decides for the whole phrase whether somebody flies. */
  stuntEnergy: number
}
