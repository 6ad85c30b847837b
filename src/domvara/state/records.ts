/* All that the household's rooms keep in their one record. Maps are real ones: ids and names come from others. */

export type Role = 'owner' | 'adult' | 'child' | 'guest'

export interface ShuttleChannel {
  id: string
  name: string
  /** "watch": for watching and listening together. */
  kind: 'voice' | 'watch'
  status: string
  /** Of members; 0 is none. */
  limit: number
  quality: '720p' | '360p'
  /** The household's own, not one that everybody has. */
  custom: boolean
}

/** A channel as the household's devices share it. */
export type ChannelRecord = Omit<ShuttleChannel, 'custom'>

export interface ChannelPassword {
  /** SHA-256 of the salt's text and the password. */
  hash: string
  salt: string
  setAt: number
  expiresAt: number
  /** The name of who set it. */
  setBy: string
}

export interface ChannelPrefs {
  /** The one pinned last is first. */
  pinned: readonly string[]
  /** Until when; 0 is for good. */
  muted: ReadonlyMap<string, number>
  hiddenNames: readonly string[]
  hideMuted: boolean
  notifications: 'all' | 'mentions' | 'none'
}

/** Somebody in the channel. */
export interface ShuttleParticipant {
  /** Of his window. */
  peerId: string
  deviceId: string
  name: string
  onAir: boolean
  screen: boolean
  deafened: boolean
  lastSeen: number
  self: boolean
}

/** A device that is seen in the household. */
export interface LobbyEntry {
  peerId: string
  deviceId: string
  name: string
  channelId: string | null
  lastSeen: number
  /** What plays there. */
  playing?: string | null
}

/** What the user set for another person. */
export interface PersonSettings {
  /** In percent, up to 200. */
  volume: number
  muted: boolean
  videoOff: boolean
  nickname: string
  note: string
}

/** The shared player. Only the DJ changes it; times are those of his clock. */
export interface ShuttlePlayback {
  rev: number
  djId: string | null
  trackId: string | null
  /** When `positionMs` plays; ahead of now while a start is awaited. */
  t0: number
  positionMs: number
  paused: boolean
  delayMs: number
}

export interface ShuttleTrack {
  id: string
  name: string
  /** 0 when nobody could tell. */
  durationMs: number
  size: number
  addedBy: string
  kind: 'audio'
}

interface ClockEstimate {
  /** The DJ's clock minus ours. */
  offset: number
  rtt: number
}

export interface LyricLine {
  atMs: number
  text: string
}

export interface SleepTimer {
  /** When the music stops, by the DJ's clock. */
  at: number
  fadeMs: number
}

export interface QuizRound {
  id: string
  trackId: string
  startsAt: number
  endsAt: number
}

export interface QuizState {
  round: QuizRound
  /** This window has pressed. */
  pressed: boolean
  result: { winner: string | null; title: string } | null
}

export interface QuizPress {
  peerId: string
  name: string
  at: number
}

export interface ShuttleReaction {
  id: string
  emoji: string
  name: string
  at: number
}

/** Somebody points at a place of a shared screen; both ways from 0 to 1. */
export interface PointerMark {
  id: string
  owner: string
  x: number
  y: number
  name: string
  at: number
}

export interface ShuttleChatMessage {
  id: string
  from: string
  deviceId: string
  name: string
  text: string
  at: number
  replyTo: string | null
}

export interface LinkProposal {
  id: string
  url: string
  kind: 'music' | 'video' | 'stream'
  itemId: string | null
  fromName: string
  at: number
}

export interface VoiceSettings {
  inputId: string
  outputId: string
  cameraId: string
  noiseSuppression: boolean
  echoCancellation: boolean
  autoGainControl: boolean
  joinSounds: boolean
  duckMusic: boolean
}

export interface ShuttleServer {
  space: string
  url: string
}

interface ShuttleLink {
  mode: string
  status: string
  detail: string | null
  server: ShuttleServer | null
}

export interface ShuttleState {
  /** A host has woken the rooms. */
  active: boolean
  persisted: boolean
  /** Windows reach each other. */
  transport: boolean
  link: ShuttleLink
  /** This window. */
  selfId: string
  deviceId: string
  displayName: string
  channels: readonly ShuttleChannel[]
  channelId: string | null
  /** The user first. */
  participants: readonly ShuttleParticipant[]
  lobby: readonly LobbyEntry[]
  playback: ShuttlePlayback
  queue: readonly ShuttleTrack[]
  /** Tracks whose file is here. */
  available: readonly string[]
  clock: ClockEstimate | null
  passwords: ReadonlyMap<string, Pick<ChannelPassword, 'expiresAt' | 'setBy'>>
  proposals: readonly LinkProposal[]
  soundUnlocked: boolean
  openMic: boolean
  mic: 'off' | 'idle' | 'talking'
  micLevel: number
  screenOn: boolean
  deafened: boolean
  voice: VoiceSettings
  people: ReadonlyMap<string, PersonSettings>
  watching: readonly string[]
  screenVolume: ReadonlyMap<string, number>
  cameraOn: boolean
  chat: readonly ShuttleChatMessage[]
  channelPrefs: ChannelPrefs
  roles: ReadonlyMap<string, Role>
  domvaraName: string
  incoming: null
  reactions: readonly ShuttleReaction[]
  votes: ReadonlyMap<string, readonly string[]>
  sleep: SleepTimer | null
  quiz: QuizState | null
  lyrics: ReadonlyMap<string, readonly LyricLine[]>
  pointers: readonly PointerMark[]
  djLost: boolean
  notice: string | null
}
