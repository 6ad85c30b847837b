import type { CabinPeerSample, TrackCounts } from '@/cabinmedia/voice/cabinPeerSample'
import type { VoicePlaybackDiagnostics } from '@/cabinmedia/mixer/voiceMixer'
import { VOICE_EXIT_CODES, type VoiceExitCode } from '@/cabinmedia/voice/voiceNotices'
import { type CabinEventCode, isEventCode } from '@/cabins/journal/eventCodes'
import type { CabinVoice } from '@/cabins/musicRoomSnapshot'
import { type NegotiationSnapshot, sanitizeNegotiation } from '@/calls/ice/negotiationSnapshot'
import type { MediaCounters, MediaDiagnosticsSample } from '@/calls/stats/mediaSample'
import { APP_VERSION } from '@/core/config'
import { recordOf } from '@/core/json'
import { detectPlatform, type PlatformKind } from '@/core/platform/detect'

export const MOST_EVENTS = 200
const MOST_PEERS = 20
export const MOST_PREVIOUS_PEERS = 6

export type PeerKind = CabinPeerSample['kind']
export type EventLevel = 'info' | 'warn' | 'error'

export interface JournalMedia extends Omit<MediaDiagnosticsSample, 'connection' | 'ice' | 'signaling' | 'sampledFor'> {
  connection: RTCPeerConnectionState | 'unknown'
  ice: RTCIceConnectionState | 'unknown'
  signaling: 'authenticated-omemo' | 'pending'
  /** Counters of samples with the same number may be compared. */
  sampledFor?: number
}

export interface CabinDiagnosticsPeerEntry {
  /** Its kind and a number, as "voice-3": the journal names nobody. */
  id: string
  kind: PeerKind
  state: RTCPeerConnectionState | 'unknown'
  signaling: CabinPeerSample['signaling']
  media: JournalMedia | null
  negotiation?: NegotiationSnapshot
  failure?: CabinEventCode
  removedAt?: number
  localAudio?: TrackCounts
  remoteAudio?: TrackCounts
  playback?: VoicePlaybackDiagnostics
}

export interface CabinDiagnosticsEventEntry {
  at: number
  level: EventLevel
  code: CabinEventCode
  peer?: string
}

/** How the current or the last conversation in a cabin went. Also what the user's report holds. */
export interface CabinDiagnosticsSnapshot {
  schema: 1
  active: boolean
  startedAt: number | null
  updatedAt: number | null
  platform: PlatformKind
  version: string | null
  voice: CabinVoice
  micOn: boolean
  deafened: boolean
  ptt: boolean
  screenAudio: 'off' | 'on' | 'unavailable'
  peers: readonly CabinDiagnosticsPeerEntry[]
  previousPeers: readonly CabinDiagnosticsPeerEntry[]
  /** The oldest first. */
  events: readonly CabinDiagnosticsEventEntry[]
  /** Some of the statistics are missing. */
  unavailable?: boolean
  /** When and why the voice ended against the user's will. */
  lastVoiceExit?: { at: number; code: VoiceExitCode }
}

// Each check answers undefined for what is not to be kept.

type Check<T> = (value: unknown) => T | undefined

const upTo =
  (most = Number.MAX_SAFE_INTEGER): Check<number> =>
  (value) =>
    typeof value === 'number' && value >= 0 && value <= most ? value : undefined
const oneOf =
  <T extends string>(...values: T[]): Check<T> =>
  (value) =>
    values.find((known) => known === value)
const matching =
  (pattern: RegExp): Check<string> =>
  (value) =>
    typeof value === 'string' && pattern.test(value) ? value : undefined
const flag: Check<boolean> = (value) => (typeof value === 'boolean' ? value : undefined)
const isOn = (value: unknown) => value === true

const LAST_DATE = 8_640_000_000_000_000
const CLOCK_SKEW_MS = 60_000
const time: Check<number> = (value) => upTo(Math.min(LAST_DATE, Date.now() + CLOCK_SKEW_MS))(value) || undefined

const countOf = upTo()
const versionOf = matching(/^\d+(?:\.\d+){1,3}$/)
const voiceOf = oneOf<CabinVoice>('off', 'joining', 'on')
const kindOf = oneOf<PeerKind>('voice', 'screen-send', 'screen-receive', 'tresic-send', 'tresic-receive')
const peerId = matching(/^(?:voice|(?:screen|tresic)-(?:send|receive))-[1-9]\d{0,5}$/)
const connectionOf = oneOf<RTCPeerConnectionState>('new', 'connecting', 'connected', 'disconnected', 'failed', 'closed')
const iceOf = oneOf<RTCIceConnectionState>(
  'new',
  'checking',
  'connected',
  'completed',
  'disconnected',
  'failed',
  'closed',
)
const levelOf = oneOf<EventLevel>('info', 'warn', 'error')
const cipher = matching(/^(?:TLS|SRTP|AES|AEAD)_[A-Z0-9_-]{1,90}$/)

/** The fields that pass, in the order of their checks. */
const fieldsOf = <T extends object>(value: unknown, checks: { [K in keyof T]-?: Check<T[K]> }): Partial<T> => {
  const record = recordOf(value)
  const fields = Object.entries<Check<unknown>>(checks).map(([name, check]) => [name, check(record[name])] as const)
  return Object.fromEntries(fields.filter(([, field]) => field !== undefined)) as Partial<T>
}

const COUNTERS = {
  bytes: countOf,
  packets: countOf,
  lost: countOf,
  fps: countOf,
  frames: countOf,
  jitterMs: countOf,
  bufferMs: countOf,
  freezes: countOf,
  freezeSeconds: countOf,
  width: countOf,
  height: countOf,
  totalSamples: countOf,
  concealedSamples: countOf,
  concealmentEvents: countOf,
  insertedSamples: countOf,
  removedSamples: countOf,
}
const counters = (value: unknown) => fieldsOf<MediaCounters>(value, COUNTERS)

function sanitizeTrackCounts(value: unknown): TrackCounts {
  const tracks = upTo(10)
  return {
    live: 0,
    enabled: 0,
    muted: 0,
    ...fieldsOf<TrackCounts>(value, { live: tracks, enabled: tracks, muted: tracks }),
  }
}

function playbackOf(value: unknown): VoicePlaybackDiagnostics {
  const { present, paused, muted, volume, readyState, currentTime, errorCode } = recordOf(value)
  return {
    present: isOn(present),
    paused: isOn(paused),
    muted: isOn(muted),
    volume: upTo(1)(volume) ?? 0,
    readyState: upTo(4)(readyState) ?? 0,
    currentTime: countOf(currentTime) ?? 0,
    errorCode: upTo(4)(errorCode) ?? null,
  }
}

type OptionalMedia = Pick<
  JournalMedia,
  'sampledFor' | 'dtls' | 'dtlsCipher' | 'srtpCipher' | 'rttMs' | 'route' | 'microphone' | 'systemAudio'
>

function sanitizeMediaSample(value: unknown, authenticated: boolean): JournalMedia | null {
  const sample = recordOf(value)
  const sampledAt = time(sample.sampledAt)
  if (sampledAt === undefined) return null
  return {
    sampledAt,
    connection: connectionOf(sample.connection) ?? 'unknown',
    ice: iceOf(sample.ice) ?? 'unknown',
    signaling: authenticated ? 'authenticated-omemo' : 'pending',
    audioSent: counters(sample.audioSent),
    audioReceived: counters(sample.audioReceived),
    videoSent: counters(sample.videoSent),
    videoReceived: counters(sample.videoReceived),
    ...fieldsOf<OptionalMedia>(sample, {
      sampledFor: countOf,
      dtls: oneOf('new', 'connecting', 'connected', 'failed', 'closed'),
      dtlsCipher: cipher,
      srtpCipher: cipher,
      rttMs: upTo(600_000),
      route: oneOf('relay', 'direct'),
      microphone: flag,
      systemAudio: flag,
    }),
  }
}

/** Undefined when the entry isn't what its id says. */
export function sanitizePeer(value: unknown): CabinDiagnosticsPeerEntry | undefined {
  const entry = recordOf(value)
  const [id, kind] = [peerId(entry.id), kindOf(entry.kind)]
  if (!id || !kind || id.replace(/-\d+$/, '') !== kind) return undefined
  const signaling = entry.signaling === 'authenticated' ? 'authenticated' : 'pending'
  type Optional = Pick<
    CabinDiagnosticsPeerEntry,
    'negotiation' | 'failure' | 'removedAt' | 'localAudio' | 'remoteAudio' | 'playback'
  >
  const ifThere =
    <T>(read: (field: unknown) => T): Check<T> =>
    (field) =>
      field === undefined ? undefined : read(field)
  return {
    id,
    kind,
    state: connectionOf(entry.state) ?? 'unknown',
    signaling,
    media: sanitizeMediaSample(entry.media, signaling === 'authenticated'),
    ...fieldsOf<Optional>(entry, {
      negotiation: (field) => sanitizeNegotiation(field) ?? undefined,
      failure: (field) => (isEventCode(field) ? field : undefined),
      removedAt: time,
      localAudio: ifThere(sanitizeTrackCounts),
      remoteAudio: ifThere(sanitizeTrackCounts),
      playback: ifThere(playbackOf),
    }),
  }
}

function eventOf(value: unknown): CabinDiagnosticsEventEntry | undefined {
  const event = recordOf(value)
  const [at, level, peer] = [time(event.at), levelOf(event.level), peerId(event.peer)]
  if (!at || !level || !isEventCode(event.code)) return undefined
  return { at, level, code: event.code, ...(peer && { peer }) }
}

function exitOf(value: unknown, updatedAt: number): CabinDiagnosticsSnapshot['lastVoiceExit'] {
  const exit = recordOf(value)
  const [at, code] = [time(exit.at), oneOf(...VOICE_EXIT_CODES)(exit.code)]
  return at && code && at <= updatedAt ? { at, code } : undefined
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])
const passing = <T>(values: unknown[], check: Check<T>): T[] =>
  values.map(check).filter((item) => item !== undefined) as T[]

export const emptyCabinDiagnosticsSnapshot = (): CabinDiagnosticsSnapshot => ({
  schema: 1,
  active: false,
  startedAt: null,
  updatedAt: null,
  platform: detectPlatform(),
  version: versionOf(APP_VERSION) ?? null,
  voice: 'off',
  micOn: false,
  deafened: false,
  ptt: false,
  screenAudio: 'off',
  peers: [],
  previousPeers: [],
  events: [],
})

/** Rebuilds a journal from what was stored or is to leave the device: only listed fields with listed values stay. */
export function sanitizeDiagnosticsSnapshot(value: unknown): CabinDiagnosticsSnapshot | null {
  const stored = recordOf(value)
  const [startedAt, updatedAt] = [time(stored.startedAt), time(stored.updatedAt)]
  if (stored.schema !== 1 || !startedAt || !updatedAt) return null
  const lastVoiceExit = exitOf(stored.lastVoiceExit, updatedAt)
  return {
    schema: 1,
    active: isOn(stored.active),
    startedAt,
    updatedAt,
    platform: oneOf<PlatformKind>('desktop', 'android', 'web')(stored.platform) ?? 'web',
    version: versionOf(stored.version) ?? null,
    voice: voiceOf(stored.voice) ?? 'off',
    micOn: isOn(stored.micOn),
    deafened: isOn(stored.deafened),
    ptt: isOn(stored.ptt),
    screenAudio: oneOf('on', 'unavailable')(stored.screenAudio) ?? 'off',
    peers: passing(listOf(stored.peers).slice(0, MOST_PEERS), sanitizePeer),
    previousPeers: passing(listOf(stored.previousPeers).slice(0, MOST_PREVIOUS_PEERS), sanitizePeer),
    events: passing(listOf(stored.events).slice(-MOST_EVENTS), eventOf),
    unavailable: isOn(stored.unavailable),
    ...(lastVoiceExit && { lastVoiceExit }),
  }
}

/** The connections that went away, without those that came back: the newest few, each at its first place. */
export function mergePreviousPeers(
  previous: readonly CabinDiagnosticsPeerEntry[],
  removed: readonly CabinDiagnosticsPeerEntry[],
  currentIds: ReadonlySet<string>,
): CabinDiagnosticsPeerEntry[] {
  const byId = new Map([...previous, ...removed].map((entry) => [entry.id, entry]))
  return [...byId.values()].filter(({ id }) => !currentIds.has(id)).slice(-MOST_PREVIOUS_PEERS)
}
