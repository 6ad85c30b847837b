import type { CSSProperties, ReactNode } from 'react'
import { geoIcon } from '@/media/map/mapIcons'
import { type MapView, placeOnMap } from '@/media/map/mapView'
import type { GeoPoint } from '@/media/map/mercator'

interface MapPinProps {
  view: MapView
  person: GeoPoint & { nick: string; name: string; icon: string; mine: boolean }
  /** Its last place, no longer followed. */
  gone?: boolean
  moving?: boolean
  /** Degrees clockwise from north. */
  heading?: number
  onClick?: () => void
  /** What stands below it. */
  children?: ReactNode
}

export function GeoEmoji({ icon }: { icon: string }) {
  const { emoji, badge } = geoIcon(icon)
  return (
    <span className="geo-emoji">
      {emoji}
      {badge && <small>{badge}</small>}
    </span>
  )
}

/** A person on the map: the middle of the picture is the place. */
export function MapPin({ view, person, gone, moving, heading, onClick, children }: MapPinProps) {
  const { nick, name, icon, mine } = person
  const states = {
    'map-pin-mine': mine,
    'map-pin-gone': gone,
    'map-pin-moving': moving,
    'map-pin-turned': heading !== undefined,
    'map-pin-brand': icon === 'poop' || icon === 'planet',
  }
  const className = ['map-pin', ...Object.entries(states).flatMap(([key, on]) => (on ? [key] : []))].join(' ')
  const label = nick || name
  const content = (
    <>
      <b>{label}</b>
      {heading !== undefined && (
        <i className="map-pin-heading" style={{ '--heading': `${heading + view.turn}deg` } as CSSProperties} />
      )}
      <GeoEmoji icon={icon} />
      {children && <small className="map-pin-detail">{children}</small>}
    </>
  )
  const common = { className, title: label, style: placeOnMap(view, person) }
  return onClick ? (
    <button type="button" {...common} onClick={onClick}>
      {content}
    </button>
  ) : (
    <div {...common}>{content}</div>
  )
}
