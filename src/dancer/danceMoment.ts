import type { MoveName } from '@/dancer/moves/moveName'
import type { DanceStyle } from '@/music/tags/danceStyle'

/** A style that is danced, or was until a moment ago. */
export interface StyleClockEntry {
  style: DanceStyle
  /** A whole beat, which begins its first phrase. */
  startBeat: number
  /** The energy with which the current phrase began: it decides about somersaults and spins until the next. */
  stuntEnergy: number
}

/** Four bars in which neighbours dance together. */
export interface PartnerPhraseInfo {
  start: number
  style: DanceStyle
  meter: 3 | 4
  /** Beats since `start`. */
  phase: number
}

/** All that one picture of the dancers needs beside their names, the palette and the size: any moment can be drawn again. */
export interface DanceMoment {
  beat: number
  /** 0 to 1, as everything below up to `downbeat`. */
  energy: number
  /** The motion setting: full, half, or 1 while `still`. */
  motion: number
  /** One resting picture instead of a dance. */
  still: boolean
  /** How much somebody sings in the music. */
  voice: number
  accent: number
  downbeat: number
  /** How far every hand holds a microphone. */
  microphone: number
  style: StyleClockEntry
  /** The style before, on a beat of its own that comes to rest. */
  fading?: StyleClockEntry & { beat: number }
  /** How far `style` has taken over from `fading`. */
  blend: number
  partners?: PartnerPhraseInfo
  /** The beat of the scene for two, 0 to 24. */
  duet?: number
  /** Everybody dances this one, to look at it. */
  move?: MoveName
}
