import type { GeoPin, GeoSession } from '@/media/location/geoSession'
import { formatSeenAgo, formatSpeedKmh } from '@/media/map/mapFormats'
import { MapButtons } from '@/media/map/MapButtons'
import { MapPin } from '@/media/map/MapPin'
import { placeOnMap } from '@/media/map/mapView'
import type { GeoPoint } from '@/media/map/mercator'
import { TileConsent } from '@/media/map/TileConsent'
import { type MapLine, TileMap } from '@/media/map/TileMap'
import type { MapControl } from '@/media/map/useMapView'
import { useNow } from '@/media/map/useNow'

/** Metres per second. */
const MOVING = 0.8

const STATUSES = { '': '', here: 'на месте', wait: 'подожди' }

function detailsOf({ sharing, ts, speed, accuracy, battery, status }: GeoPin, now: number): string {
  if (!sharing) return 'выкл'
  const details = [
    formatSeenAgo(ts, now),
    formatSpeedKmh(speed),
    accuracy !== undefined && `±${Math.round(accuracy)} м`,
    battery !== undefined && `${battery}%`,
    STATUSES[status],
  ]
  return details.filter(Boolean).join(' · ')
}

function linesOf({ pins, meet }: GeoSession): MapLine[] {
  const me = pins.find(({ mine, sharing }) => mine && sharing)
  const others = pins.filter(({ mine, sharing }) => !mine && sharing)
  return [
    ...pins.filter(({ trail }) => trail.length > 1).map(({ trail }) => ({ kind: 'trail' as const, points: trail })),
    ...(me ? others.map((other) => ({ kind: 'link' as const, points: [me, other] })) : []),
    ...(me && meet ? [{ kind: 'meet' as const, points: [me, meet] }] : []),
  ]
}

interface GpsLinkMapProps {
  link: GeoSession
  map: MapControl
  compass: boolean
  onCompass: () => void
  /** While the user chooses where to meet. */
  onPick?: (point: GeoPoint) => void
}

export function GpsLinkMap({ link, map, compass, onCompass, onPick }: GpsLinkMapProps) {
  const now = useNow()
  const { view, follow } = map
  return (
    <div className={`map-frame${onPick ? ' map-picking' : ''}`}>
      <TileMap map={map} lines={linesOf(link)} onTap={onPick}>
        {link.pins.map((pin) => (
          <MapPin
            key={`${pin.mine} ${pin.key}`}
            view={view}
            person={pin}
            gone={!pin.sharing}
            moving={pin.sharing && (pin.speed ?? 0) > MOVING}
            heading={pin.sharing ? pin.heading : undefined}
          >
            {detailsOf(pin, now)}
          </MapPin>
        ))}
        {link.meet && (
          <div className="map-meet" style={placeOnMap(view, link.meet)}>
            <span>📍</span>
            <b>сюда</b>
          </div>
        )}
      </TileMap>
      <MapButtons map={map}>
        <button type="button" title="Ко мне" aria-pressed={follow === 'me'} onClick={() => map.followMe()}>
          я
        </button>
        <button type="button" title="Ко всем" aria-pressed={follow === 'all'} onClick={() => map.followAll()}>
          все
        </button>
        <button type="button" title="Компас" aria-pressed={compass} onClick={onCompass}>
          🧭
        </button>
      </MapButtons>
      <TileConsent
        title="Подложка карты"
        text="OpenStreetMap получает область просмотра. Метки людей передаются участникам через шифрование."
      />
    </div>
  )
}
