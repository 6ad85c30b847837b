import type { VoicePair } from '@/cabinmedia/presence/voicePairs'

/* What the open cabin shows of itself. The session in `music/` makes it; lists, screens and journal read it. */

export interface MusicTrack {
  id: string
  /** The encrypted link of an uploaded file, or a plain address. */
  url: string
  title: string
  artist: string
  durationMs: number
  /** The nick of whoever added it. */
  by: string
  /** Of an uploaded file. */
  bytes?: number
  /** An entry of the music service, which only opens there: it always has a `link`. */
  src?: 'yandex'
  link?: string
}

/** A song that a listener proposes. */
export interface MusicWish {
  id: string
  url: string
  title: string
  by: string
  ts: number
}

/** The queue as its host tells it. Entry `cur` stood at `pos` at the host's time `t0`; all else follows. */
export interface MusicState {
  rev: number
  /** The host's nick. */
  dj: string
  t0: number
  /** −1 when nothing plays. */
  cur: number
  pos: number
  paused: boolean
  queue: readonly MusicTrack[]
  wishes: readonly MusicWish[]
}

/** The estimate of the host's clock. */
export interface MusicClock {
  /** The host's clock minus this device's. */
  offsetMs: number
  rttMs: number
  samples: number
  at: number
}

export interface TimelinePosition {
  /** Of the queue entry; −1 when none. */
  index: number
  /** Negative in the gap before the entry. */
  positionMs: number
  playing: boolean
  /** The host's time at which the entry's beginning falls. */
  startAt: number
}

export interface AudioTags {
  title?: string
  artist?: string
  album?: string
  genre?: string
  cover?: { mime: string; data: Uint8Array<ArrayBuffer> }
}

export interface DecodedTrack {
  id: string
  buffer: AudioBuffer
  tags: AudioTags
  bytes: number
  coverUrl?: string
}

export interface UploadEntry {
  id: string
  /** Of the file. */
  name: string
  phase: 'decode' | 'upload' | 'done' | 'error'
  error?: string
}

export interface MusicMember {
  nick: string
  /** Bare, where the room tells it. */
  jid?: string
  isMe: boolean
  isDj: boolean
  inVoice: boolean
  speaking: boolean
  muted: boolean
  /** 0 to 3. */
  volume: number
}

export type CabinVoice = 'off' | 'joining' | 'on'

export interface MusicRoomSnapshot {
  /** The open cabin's bare address. */
  room: string | null
  roomName: string
  myNick: string
  voice: CabinVoice
  /** The voice is off, and begins by itself once nothing is in the way. */
  voiceWaits: boolean
  voiceLink: 'connecting' | 'reconnecting' | 'lost' | null
  voicePairs: readonly VoicePair[]
  micOn: boolean
  ptt: boolean
  deafened: boolean
  state: MusicState | null
  isDj: boolean
  djPresent: boolean
  clock: MusicClock | null
  head: TimelinePosition | null
  nowPlaying: { track: MusicTrack; loaded?: DecodedTrack; error?: string } | null
  /** Who is in voice first, then by nick. */
  members: readonly MusicMember[]
  /** The connection is lost, or not back for long enough: the others are shown as they were. */
  isCutOff: boolean
  uploads: readonly UploadEntry[]
  /** 0 to 1. */
  musicVolume: number
  error: string | null
  notice: string | null
  /** The cabin where this user's music plays, when it is another one. */
  musicRoom: string | null
  musicRoomName: string
  /** Whom the host can hand the music to. */
  handoverTargets: readonly { nick: string; identity: string }[]
  /** To the host only: the nicks that ask for the music. */
  handoverRequests: readonly string[]
  handoverFeedback: string
  handoverPending: boolean
}

export const NO_CABIN: MusicRoomSnapshot = {
  room: null,
  roomName: '',
  myNick: '',
  voice: 'off',
  voiceWaits: false,
  voiceLink: null,
  voicePairs: [],
  micOn: false,
  ptt: false,
  deafened: false,
  state: null,
  isDj: false,
  djPresent: false,
  clock: null,
  head: null,
  nowPlaying: null,
  members: [],
  isCutOff: false,
  uploads: [],
  musicVolume: 1,
  error: null,
  notice: null,
  musicRoom: null,
  musicRoomName: '',
  handoverTargets: [],
  handoverRequests: [],
  handoverFeedback: '',
  handoverPending: false,
}
