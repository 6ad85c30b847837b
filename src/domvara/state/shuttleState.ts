/*
 * Holds the one record of the rooms that the actions read and change, together with the values it
 * starts from. Actions take a snapshot with the getter and lay partial changes over the record
 * with the setter, which wakes the subscribers. The first record belongs to no channel and nothing
 * plays in it.
 */
import type {
  ChannelPrefs,
  ShuttleChannel,
  ShuttlePlayback,
  ShuttleState,
  VoiceSettings,
} from '@/domvara/state/records'
import { recordStore } from '@/domvara/state/recordStore'
import { newShuttleId } from '@/domvara/state/shuttleId'

/* Loaded by everybody at the start: it may import nothing of the rest. */

const builtIn = (id: string, name: string, kind: ShuttleChannel['kind']): ShuttleChannel => ({
  id,
  name,
  kind,
  status: '',
  limit: 0,
  quality: '720p',
  custom: false,
})

/**
 * The start of the channel list. These carry `custom: false`, and their limit of 0 means that any
 * number may join.
 */
export const BUILT_IN_CHANNELS: readonly ShuttleChannel[] = [
  builtIn('general', 'Общий', 'voice'),
  builtIn('music', 'Музыка вместе', 'watch'),
  builtIn('games', 'Игры', 'voice'),
  builtIn('domvara', 'Семья', 'voice'),
]

const DEFAULT_CHANNEL_PREFS: ChannelPrefs = {
  pinned: [],
  muted: new Map(),
  hiddenNames: [],
  hideMuted: false,
  notifications: 'all',
}

/** Between the DJ's command and the common start. */
export const START_DELAY_MS = 1500

/**
 * Paused at revision 0 with no DJ and no track, so `t0` and `positionMs` mean nothing yet.
 */
export const INITIAL_PLAYBACK: ShuttlePlayback = {
  rev: 0,
  djId: null,
  trackId: null,
  t0: 0,
  positionMs: 0,
  paused: true,
  delayMs: START_DELAY_MS,
}

const DEFAULT_VOICE: VoiceSettings = {
  inputId: '',
  outputId: '',
  cameraId: '',
  noiseSuppression: true,
  echoCancellation: true,
  autoGainControl: true,
  joinSounds: true,
  duckMusic: true,
}

/**
 * `selfId` is made when the module loads, so a reloaded window counts as a new one; `deviceId` is
 * still to be filled in.
 */
export const INITIAL_SHUTTLE_STATE: ShuttleState = {
  active: false,
  persisted: false,
  transport: false,
  link: { mode: 'local', status: 'off', detail: null, server: null },
  selfId: newShuttleId(),
  deviceId: '',
  displayName: 'Гость',
  channels: BUILT_IN_CHANNELS,
  channelId: null,
  participants: [],
  lobby: [],
  playback: INITIAL_PLAYBACK,
  queue: [],
  available: [],
  clock: null,
  passwords: new Map(),
  proposals: [],
  soundUnlocked: false,
  openMic: false,
  mic: 'off',
  micLevel: 0,
  screenOn: false,
  deafened: false,
  voice: DEFAULT_VOICE,
  people: new Map(),
  watching: [],
  screenVolume: new Map(),
  cameraOn: false,
  chat: [],
  channelPrefs: DEFAULT_CHANNEL_PREFS,
  roles: new Map(),
  domvaraName: '',
  incoming: null,
  reactions: [],
  votes: new Map(),
  sleep: null,
  quiz: null,
  lyrics: new Map(),
  pointers: [],
  djLost: false,
  notice: null,
}

/**
 * A change makes a new object and leaves the old one as it was. Whatever was read before an
 * `await` may be stale after it and has to be read again. Nested maps and lists are replaced
 * whole, so a writer copies them first.
 */
const store = recordStore(INITIAL_SHUTTLE_STATE)
export const getShuttleState = store.get
export const setShuttleState = store.set
export const subscribeShuttleState = store.subscribe
