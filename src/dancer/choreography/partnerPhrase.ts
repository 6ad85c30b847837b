import type { DanceStyle } from '@/music/tags/danceStyle'

/** Four bars that neighbours dance together. Style and meter stay as they were at the beginning. */
export interface PartnerPhraseInfo {
  /** The whole beat at which it began. */
  start: number
  style: DanceStyle
  meter: 3 | 4
  /** Beats since then. */
  phase: number
}
