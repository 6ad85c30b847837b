import { bareJid } from '@/core/jid'
import { observableStore } from '@/core/observableStore'
import type { GeoStatus, Movement } from '@/media/location/geoElements'
import type { Track } from '@/media/location/geoTrail'
import type { GeoPoint } from '@/media/map/mercator'

/** One person on a GPS link. */
export interface GeoPin extends Track, Movement {
  /** "me", or the person's bare JID; in a group the nick. Somebody there may be called "me", hence `mine`. */
  key: string
  mine: boolean
  /** Whom it stands for. */
  name: string
  /** What is written at it. */
  nick: string
  icon: string
  sharing: boolean
  /** Metres. */
  altitude?: number
  /** Percent. */
  battery?: number
  status: GeoStatus
}

/** The map that the user shares with one chat. The device has one at a time. */
export interface GeoSession {
  /** Bare JID of a contact or a room. */
  peer: string
  /** Its id on both sides. */
  session: string
  /** The map is on screen. */
  open: boolean
  /** The user proposed it on this device: a yes brings the map up. */
  proposed: boolean
  /** He still waits for the answer. */
  unanswered: boolean
  /** The user opened it or agreed to it on this device: whoever is on it belongs to his people. */
  wanted: boolean
  mySharing: boolean
  myIcon: string
  /** Empty: the account's own name. */
  myNick: string
  myStatus: GeoStatus
  meet: GeoPoint | null
  pins: readonly GeoPin[]
  /** Somebody asked for a link with `chat`, and the user hasn't answered. `from` is the key of the pin. */
  pendingAsk: { chat: string; from: string; session: string; name: string } | null
}

export const useGeoSession = observableStore<GeoSession | null>(() => null)

/** Whether the map with that chat is there already: otherwise opening it asks the chat. */
export const hasGeoLink = (chat: string): boolean => useGeoSession.getState()?.peer === bareJid(chat)

export function changeGeoSession(change: Partial<GeoSession>): void {
  const session = useGeoSession.getState()
  if (session) useGeoSession.setState({ ...session, ...change }, true)
}

type Whose = Pick<GeoPin, 'key' | 'mine'>
export const MY_PIN: Whose = { key: 'me', mine: true }

const isOf =
  ({ key, mine }: Whose) =>
  (pin: GeoPin) =>
    pin.key === key && pin.mine === mine

export const findGeoPin = (whose: Whose): GeoPin | undefined => useGeoSession.getState()?.pins.find(isOf(whose))

/** In place of the person's former one. */
export function putGeoPin(pin: GeoPin): void {
  const { pins = [] } = useGeoSession.getState() ?? {}
  const place = pins.findIndex(isOf(pin))
  changeGeoSession({ pins: place < 0 ? [...pins, pin] : pins.with(place, pin) })
}

export function changeGeoPin(whose: Whose, change: Partial<GeoPin>): void {
  const pin = findGeoPin(whose)
  if (pin) putGeoPin({ ...pin, ...change })
}

let generation = 0

/** Moves when what was begun for the link must come to nothing: another link, my GPS off, another account. */
export const geoGeneration = (): number => generation
export function nextGeoGeneration(): void {
  generation++
}
