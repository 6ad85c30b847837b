import type { MusicTrack } from '@/cabins/musicRoomSnapshot'

/** What the player has to play, in this device's time (`musicNow`). */
export interface PlayerTarget {
  /** For the journal only. */
  room: string
  track: MusicTrack
  /** When the track's beginning sounds: in the past for a running one. */
  startAtLocalMs: number
  /** Nothing may sound before: the host set a start for later. */
  armAtLocalMs?: number
}
