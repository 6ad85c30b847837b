import { type ReactNode, useState } from 'react'
import { useChatName } from '@/core/chatprefs/chatName'
import { bareJid } from '@/core/jid'
import { showFailure } from '@/core/notify/showFailure'
import { useSession } from '@/core/session/sessionStore'
import { Button } from '@/look/controls/Button'
import { Chip } from '@/look/controls/Chip'
import { Notice } from '@/look/controls/Notice'
import { Row } from '@/look/controls/Row'
import { Icon } from '@/look/icons/Icon'
import { setMyGeoSharing } from '@/media/location/linkGps'
import { useGeoShareStatus } from '@/media/location/liveSharing'
import { type DomvaraPosition, isDomvaraPositionFresh } from '@/media/location/peoplePositions'
import { usePlaceChoice } from '@/media/location/placeChoice'
import { MapButtons } from '@/media/map/MapButtons'
import { DRIVING_KMH, formatDistance, formatSeenAgo, formatTravelTime, WALKING_KMH } from '@/media/map/mapFormats'
import { GeoEmoji, MapPin } from '@/media/map/MapPin'
import { haversineMeters } from '@/media/map/mercator'
import type { PeopleEntry } from '@/media/map/peopleEntries'
import { usePlaceSwitch } from '@/media/map/PlaceViewers'
import { ShownElsewhere } from '@/media/map/ShownElsewhere'
import { TileConsent } from '@/media/map/TileConsent'
import { TileMap } from '@/media/map/TileMap'
import { useMapView } from '@/media/map/useMapView'
import {
  useIsPlaceShown,
  useLinkedViewer,
  useOwnSharerNames,
  useSilentElsewhere,
  useViewerNames,
} from '@/media/map/useOwnSharerNames'

/** Changes whether the others see the user. Hidden, he is so in a chat's GPS link too. */
export function OwnPlaceButton() {
  const isShown = useIsPlaceShown()
  const isLinked = useLinkedViewer() !== ''
  const { change, question } = usePlaceSwitch()
  const toggle = () => {
    change(!isShown)
    if (isLinked) setMyGeoSharing(false).catch(showFailure)
  }
  return (
    <>
      <Button kind={isShown ? undefined : 'filled'} onClick={toggle}>
        {isShown ? 'Скрыть моё место' : 'Показывать моё место своим'}
      </Button>
      {question}
    </>
  )
}

/** Whether they do. */
function OwnPlace({ nobody, button }: { nobody: boolean; button: ReactNode }) {
  const share = usePlaceChoice(({ geoShare }) => geoShare)
  const { error } = useGeoShareStatus()
  const elsewhere = useOwnSharerNames()
  const nobodySees = useSilentElsewhere()
  const person = useChatName(useLinkedViewer())
  const viewers = useViewerNames()
  if (!share && elsewhere.length > 0) return <ShownElsewhere names={elsewhere} button={button} />
  if (!share && person)
    return <Notice action={button}>{`Ваше место видно только в чате «${person}»: там включена связь GPS.`}</Notice>
  if (!share)
    return (
      <Notice action={button}>
        {nobodySees ? 'Ваше место сейчас никому не видно.' : 'Это устройство ваше место не показывает.'} Если включить,
        точку увидят контакты, которых вы отметите, и все, кто с вами в каюте.
      </Notice>
    )
  return (
    <>
      {error && <Notice tone="warn">{error}</Notice>}
      <p className="ui-hint">
        {viewers.length > 0 ? `Ваше место видно: ${viewers.join(', ')}.` : 'Ваше место сейчас никому не видно.'}
      </p>
      {nobody && (
        <p className="ui-hint">{`Точек нет. Двигайте карту.${error ? '' : ' Своя появится, когда GPS ответит.'}`}</p>
      )}
      {button}
    </>
  )
}

function routeText(me: DomvaraPosition | undefined, target: DomvaraPosition | undefined): string {
  if (!me || !target) return 'Нажмите человека с включённым GPS, чтобы проложить путь по прямой.'
  const metres = haversineMeters(me.lat, me.lon, target.lat, target.lon)
  const walk = formatTravelTime(metres, WALKING_KMH)
  const drive = formatTravelTime(metres, DRIVING_KMH)
  return `до ${target.nick || target.name}: ${formatDistance(metres)} по прямой · пешком ${walk} · на машине ${drive}`
}

function whenThere(pin: DomvaraPosition | undefined, now: number): string {
  if (!pin) return 'Где сейчас, неизвестно' // he may only have no line
  if (!pin.sharing) return 'Место скрыто'
  const ago = formatSeenAgo(pin.ts, now)
  return isDomvaraPositionFresh(pin, now) ? ago : `Последнее место · ${ago}`
}

interface PeopleOnMapProps {
  entries: readonly PeopleEntry[]
  positions: readonly DomvaraPosition[]
  now: number
  /** The `OwnPlaceButton`, where no dialog has it among its actions. */
  ownPlaceButton?: ReactNode
}

/** The map, the list of people beside it, and the way to the chosen one. */
export function PeopleOnMap({ entries, positions, now, ownPlaceButton }: PeopleOnMapProps) {
  const [chosen, setChosen] = useState('')
  // Whose phone fell silent hides from nobody: one looks for him where he was last.
  const pins = entries.flatMap(({ pin }) => (pin?.sharing ? [pin] : []))
  const me = positions.find((pin) => pin.mine && isDomvaraPositionFresh(pin, now))
  const own = useSession(({ jid }) => bareJid(jid))
  const linked = useChatName(useLinkedViewer())
  const target = pins.find((pin) => !pin.mine && pin.key === chosen)
  const map = useMapView({ zoom: 12, height: 280, me, all: pins })
  const { view, follow } = map

  const choose = (pin: DomvaraPosition) => {
    if (pin.mine || !me) return map.show([pin])
    setChosen(pin.key)
    map.show([me, pin])
  }
  return (
    <div className="map-window">
      <div className="map-frame">
        <TileMap map={map} lines={me && target ? [{ kind: 'route', points: [me, target] }] : []}>
          {pins.map((pin) => (
            <MapPin
              key={pin.key}
              view={view}
              person={pin}
              gone={!isDomvaraPositionFresh(pin, now)}
              onClick={() => choose(pin)}
            />
          ))}
        </TileMap>
        <MapButtons map={map}>
          <button type="button" title="Ко мне" aria-pressed={follow === 'me'} onClick={() => map.followMe()}>
            <Icon name="pin" />
          </button>
          <button type="button" title="Ко всем" aria-pressed={follow === 'all'} onClick={() => map.followAll()}>
            <Icon name="contact" />
          </button>
        </MapButtons>
        <TileConsent
          title="Карта с приватными метками"
          text="Подложка OpenStreetMap получает область просмотра. Координаты людей передаются участникам через шифрование."
        />
      </div>
      <div className="map-panel">
        <div className="map-people">
          <OwnPlace nobody={pins.length === 0} button={ownPlaceButton} />
          <ul aria-label="Люди">
            {entries.map(({ key, name, pin, on }) => (
              <li key={key}>
                <Row
                  leading={pin ? <GeoEmoji icon={pin.icon} /> : <span className="geo-emoji">·</span>}
                  title={name}
                  detail={key === own && linked && !pin?.sharing ? `Видно в чате «${linked}»` : whenThere(pin, now)}
                  selected={pin !== undefined && pin === target}
                  onClick={pin?.sharing ? () => choose(pin) : undefined}
                >
                  {on && pin && !pin.mine && me && <Chip onClick={() => choose(pin)}>путь</Chip>}
                </Row>
              </li>
            ))}
          </ul>
        </div>
        <p className="map-way">{routeText(me, target)}</p>
      </div>
    </div>
  )
}
