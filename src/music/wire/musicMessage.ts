import type { MusicState, MusicTrack, MusicWish } from '@/cabins/musicRoomSnapshot'

/** What members ask of the host. It does nothing for "yandex", which others may send. */
export const MUSIC_COMMAND_OPS = ['pause', 'resume', 'seek', 'play', 'stop', 'drop', 'add', 'yandex'] as const

export interface MusicCommand {
  id: string
  /** The nick of whoever asks. */
  by: string
  op: (typeof MUSIC_COMMAND_OPS)[number]
  /** In ms. */
  pos?: number
  index?: number
  trackId?: string
  url?: string
  title?: string
  track?: MusicTrack
}

/** What the members of a cabin tell each other about its music. Times are those of the host, in ms. */
export type MusicMessage =
  | { kind: 'state'; state: MusicState }
  | { kind: 'state-req' }
  | { kind: 'wish'; wish: MusicWish }
  | { kind: 'cmd'; cmd: MusicCommand }
  | { kind: 'claim'; rev: number }
  /** An empty `to` leaves the music without a host. */
  | { kind: 'handover'; to: string; rev: number }
  | { kind: 'handover-request'; id?: string }
  | { kind: 'handover-answer'; id: string; answer: 'received' | 'declined' }
  | { kind: 'ping'; id: string; t1: number }
  | { kind: 'pong'; id: string; t1: number; t2: number; t3: number }

/** Beyond it one more wouldn't change a revision, and nobody could ever take the music over. */
export const MAX_REVISION = 2 ** 52
/** Somebody can send the very last one. Then counting begins anew, or nobody would take the next host's word. */
export const nextRevision = (rev: number): number => (rev < MAX_REVISION ? rev + 1 : 1)
export const MUSIC_QUEUE_LIMIT = 40
export const MUSIC_WISH_LIMIT = 40

/** Titles and names, as long as a queue of them still fits into one message. */
export const shortMusicText = (text: string): string =>
  text.length <= 100 ? text : Array.from(text.slice(0, 200)).slice(0, 100).join('')
