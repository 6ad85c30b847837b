import { childElements } from '@/core/elements'
import { NS } from '@/core/namespaces'
import type { GeoPoint } from '@/media/map/mercator'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

/** What travels between maps, always encrypted and never stored by the server. */

const NAMES = ['geo-ask', 'geo-ok', 'geo-pos', 'geo-off', 'geo-meet', 'geo-status'] as const
export type GeoName = (typeof NAMES)[number]

/** The session of positions that go to all of one's people, without a link. */
export const LIVE_SESSION = 'domvara'
const MAX_NICK = 24

/** What the device doesn't know is an empty attribute. */
export const geoElement = (name: GeoName, attributes: Record<string, string | number | undefined>): Element =>
  xml(name, {
    xmlns: NS.GEO,
    ...Object.fromEntries(Object.entries(attributes).map(([key, value]) => [key, String(value ?? '')])),
  })

/** Asked for every message that arrives. */
export const findGeoElement = (message: Element): Element | undefined =>
  childElements(message).find(({ name, attrs }) => attrs.xmlns === NS.GEO && NAMES.includes(name as GeoName))

export const geoMessage = (to: string, type: 'chat' | 'groupchat', sealed: Element[], id?: string): Element =>
  xml('message', { type, to, ...(id && { id }) }, ...sealed, xml('no-store', { xmlns: NS.HINTS }))

const ASK_ID = 'geo-ask-'
export const geoAskId = (session: string): string => ASK_ID + session

/** Tells a question from a position where neither can be opened. */
export const isGeoAsk = ({ attrs: { id } }: Element): boolean => id?.startsWith(ASK_ID) ?? false

/** Whole characters, so that no half of an emoji remains. */
export const cutNick = (text: string): string => Array.from(text.trim()).slice(0, MAX_NICK).join('').trimEnd()

/** No device measures more, and what is reckoned from it stays a number. */
const LARGEST = 1e9

export function readNumber(text: string | undefined): number | undefined {
  const value = text?.trim() ? Number(text) : NaN
  return Math.abs(value) <= LARGEST ? value : undefined
}

/** None outside of the globe: a map that went there would never come back. */
export function readPoint({ attrs }: Element): GeoPoint | undefined {
  const lat = readNumber(attrs.lat)
  const lon = readNumber(attrs.lon)
  return lat !== undefined && lon !== undefined && Math.abs(lat) <= 90 && Math.abs(lon) <= 180
    ? { lat, lon }
    : undefined
}

export type GeoStatus = '' | 'here' | 'wait'
export const readStatus = (text: string | undefined): GeoStatus => (text === 'here' || text === 'wait' ? text : '')

/** How somebody moves, as the device tells it. */
export interface Movement {
  /** Metres per second. */
  speed?: number
  /** Degrees clockwise from north. */
  heading?: number
  /** Metres. */
  accuracy?: number
}

/** The attributes that every position has. */
export const positionAttributes = (
  { lat, lon, speed, heading, accuracy }: GeoPoint & Movement,
  icon: string,
  nick: string,
) => ({
  lat,
  lon,
  icon,
  nick,
  spd: speed,
  hdg: heading,
  acc: accuracy === undefined ? undefined : Math.round(accuracy),
})

export const readMovement = ({ attrs }: Element): Movement => ({
  speed: readNumber(attrs.spd),
  heading: readNumber(attrs.hdg),
  accuracy: readNumber(attrs.acc),
})
