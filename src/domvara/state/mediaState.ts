/*
 * Keeps one record of the call's media for the whole window: devices, video feeds, who speaks and
 * who watches whom. It starts empty and disconnected. Writers lay a partial change over it through
 * the setter, and each such call wakes the subscribers, who then read the new record through the
 * getter.
 */
import { recordStore } from '@/domvara/state/recordStore'

export interface MediaDevice {
  id: string
  label: string
}

export interface VideoFeed {
  key: string
  peerId: string
  source: 'camera' | 'screen'
  stream: MediaStream
  local: boolean
  watching: boolean
  hasAudio: boolean
}

/** What a link to a media server would tell. */
export interface ShuttleMediaState {
  connected: boolean
  /** The others' voices wait for a press. */
  audioBlocked: boolean
  speaking: readonly string[]
  peers: ReadonlyMap<string, { micOn: boolean; cameraOn: boolean; screenOn: boolean }>
  feeds: readonly VideoFeed[]
  micPublished: boolean
  cameraOn: boolean
  screenOn: boolean
  devices: Readonly<Record<MediaDeviceKind, readonly MediaDevice[]>>
  /** Who watches whose screen. */
  watchers: ReadonlyMap<string, readonly string[]>
}

/**
 * The merge is one level deep: a change of `devices` must bring all three kinds, or the ones left
 * out are gone.
 */
const store = recordStore<ShuttleMediaState>({
  connected: false,
  audioBlocked: false,
  speaking: [],
  peers: new Map(),
  feeds: [],
  micPublished: false,
  cameraOn: false,
  screenOn: false,
  devices: { audioinput: [], audiooutput: [], videoinput: [] },
  watchers: new Map(),
})
export const getShuttleMediaState = store.get
export const setShuttleMediaState = store.set
export const subscribeShuttleMediaState = store.subscribe
