import { useRef, useState } from 'react'
import { openPromptDialog } from '@/core/ask/prompt'
import { Chip } from '@/look/controls/Chip'
import { Popover } from '@/look/controls/Popover'
import { Row } from '@/look/controls/Row'
import type { GeoStatus } from '@/media/location/geoElements'
import { setGeoMeetPoint, setMyGeoIcon, setMyGeoNick, setMyGeoStatus } from '@/media/location/geoLink'
import type { GeoPin, GeoSession } from '@/media/location/geoSession'
import { IconPicker } from '@/media/map/IconPicker'
import {
  DRIVING_KMH,
  formatDistance,
  formatMaxSpeed,
  formatSeenAgo,
  formatTravelTime,
  WALKING_KMH,
} from '@/media/map/mapFormats'
import { GeoEmoji } from '@/media/map/MapPin'
import { haversineMeters } from '@/media/map/mercator'
import type { MapControl } from '@/media/map/useMapView'
import { useNow } from '@/media/map/useNow'

const nameOf = ({ nick, name }: GeoPin) => nick || name

function People({ pins, map }: { pins: readonly GeoPin[]; map: MapControl }) {
  const now = useNow()
  return (
    <ul aria-label="На карте">
      {pins.map((pin) => (
        <li key={`${pin.mine} ${pin.key}`}>
          <Row
            leading={<GeoEmoji icon={pin.icon} />}
            title={nameOf(pin)}
            detail={pin.sharing ? formatSeenAgo(pin.ts, now) : 'выкл'}
            onClick={() => map.show([pin])}
          />
        </li>
      ))}
    </ul>
  )
}

/** How far the first of the others is. */
function Way({ pins }: { pins: readonly GeoPin[] }) {
  const sharing = pins.filter((pin) => pin.sharing)
  const me = sharing.find((pin) => pin.mine)
  const other = sharing.find((pin) => !pin.mine)
  if (!me || !other) return null
  const metres = haversineMeters(me.lat, me.lon, other.lat, other.lon)
  const [walk, drive] = [formatTravelTime(metres, WALKING_KMH), formatTravelTime(metres, DRIVING_KMH)]
  return (
    <p className="map-way">
      {formatDistance(metres)} · пешком {walk} · на машине {drive}
    </p>
  )
}

function Speeds({ pins }: { pins: readonly GeoPin[] }) {
  const [shown, setShown] = useState(false)
  return (
    <div className="map-chips">
      <Chip title="Макс. скорость за 3 часа" selected={shown} onClick={() => setShown(!shown)}>
        спорт?
      </Chip>
      {shown &&
        pins.map((pin) => (
          <span key={`${pin.mine} ${pin.key}`} className="map-speed">
            <GeoEmoji icon={pin.icon} /> {nameOf(pin)} {formatMaxSpeed(pin.maxSpeed)}
          </span>
        ))}
    </div>
  )
}

function IconButton({ icon }: { icon: string }) {
  const [open, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  return (
    <>
      <Chip ref={button} aria-expanded={open} onClick={() => setOpen(!open)}>
        Иконка
      </Chip>
      {open && (
        <Popover anchor={button} label="Иконка на карте" onClose={() => setOpen(false)}>
          <IconPicker
            chosen={icon}
            onChoose={(id) => {
              setMyGeoIcon(id)
              setOpen(false)
            }}
          />
        </Popover>
      )}
    </>
  )
}

const askNick = (initial: string) =>
  openPromptDialog({ title: 'Ник на карте', initial, placeholder: 'как тебя подписать', onSubmit: setMyGeoNick })

interface GpsLinkPanelProps {
  link: GeoSession
  map: MapControl
  /** The next tap on the map is where to meet. */
  picking: boolean
  onPicking: () => void
}

/** Who is on the map, and how the user appears there. */
export function GpsLinkPanel({ link, map, picking, onPicking }: GpsLinkPanelProps) {
  const { pins, myIcon, myNick, myStatus, meet } = link
  const altitude = pins.find((pin) => pin.mine)?.altitude
  const status = (id: GeoStatus, label: string) => (
    <Chip selected={myStatus === id} onClick={() => setMyGeoStatus(myStatus === id ? '' : id)}>
      {label}
    </Chip>
  )
  return (
    <>
      <p className="ui-hint">Защищённая связь GPS{altitude !== undefined && ` · ${Math.round(altitude)} м`}</p>
      {pins.length > 0 ? (
        <People pins={pins} map={map} />
      ) : (
        <p className="ui-hint">
          {link.proposed ? 'Вы предложили видеть друг друга на карте.' : 'Здесь пока никого.'} Включите GPS, чтобы вас
          увидели.
        </p>
      )}
      <Way pins={pins} />
      <div className="map-chips">
        <IconButton icon={myIcon} />
        <Chip onClick={() => askNick(myNick)}>Ник</Chip>
        {status('here', 'Я на месте')}
        {status('wait', 'Подожди')}
        <Chip selected={picking} onClick={onPicking}>
          Точка встречи
        </Chip>
        {meet && <Chip onClick={() => setGeoMeetPoint(null)}>Убрать точку</Chip>}
      </div>
      <Speeds pins={pins} />
    </>
  )
}
