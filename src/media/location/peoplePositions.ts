import { perAccountStore } from '@/core/account/perAccount'
import type { Movement } from '@/media/location/geoElements'
import type { GeoPoint } from '@/media/map/mercator'

/** Where somebody was last, as everybody's map shows it. */
export interface DomvaraPosition extends GeoPoint, Movement {
  /** A bare JID, or the nick's address in a cabin. */
  key: string
  /** Bare JID; empty for somebody in a cabin. */
  jid: string
  /** Whose it is, where a cabin tells: he may show himself as a contact, too. */
  person?: string
  nick: string
  name: string
  icon: string
  mine: boolean
  sharing: boolean
  ts: number
  battery?: number
  /** The cabin. */
  room?: string
}

const FRESH_MS = 90_000

export const useDomvaraPositions = perAccountStore<readonly DomvaraPosition[]>(() => [])

export const isDomvaraPositionFresh = ({ sharing, ts }: DomvaraPosition, now = Date.now()): boolean =>
  sharing && now - ts < FRESH_MS

export function putDomvaraPosition(position: DomvaraPosition): void {
  const others = useDomvaraPositions.getState().filter(({ key }) => key !== position.key)
  useDomvaraPositions.setState([...others, position], true)
}

/** @param whose the key of one entry, or the bare JID of a person */
export function stopDomvaraPosition(whose: string): void {
  const positions = useDomvaraPositions.getState()
  const stops = ({ key, jid, sharing }: DomvaraPosition) => sharing && (key === whose || (jid !== '' && jid === whose))
  if (positions.some(stops))
    useDomvaraPositions.setState(
      positions.map((position) => (stops(position) ? { ...position, sharing: false } : position)),
      true,
    )
}
