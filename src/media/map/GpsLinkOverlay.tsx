import { type ReactNode, useState } from 'react'
import { useChatName } from '@/core/chatprefs/chatName'
import { userErrorText } from '@/core/errorText'
import { showToast } from '@/core/notify/toast'
import { isRoomJid } from '@/core/session/contactOf'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import { useBusy } from '@/look/controls/useBusy'
import { Dialog } from '@/look/dialogs/Dialog'
import { Overlay } from '@/look/overlay/Overlay'
import { acceptGeoAsk, closeGeoMap, dismissGeoAsk, setGeoMeetPoint } from '@/media/location/geoLink'
import { type GeoSession, useGeoSession } from '@/media/location/geoSession'
import { setMyGeoSharing } from '@/media/location/linkGps'
import { GpsLinkMap } from '@/media/map/GpsLinkMap'
import { GpsLinkPanel } from '@/media/map/GpsLinkPanel'
import type { GeoPoint } from '@/media/map/mercator'
import { useMapView } from '@/media/map/useMapView'

const TITLE = 'Связь GPS'

/** Somebody wants to meet on the map. In a group he speaks for all of them, and another chat may be open. */
function GeoAsk({ name, chat }: { name: string; chat: string }) {
  const chatName = useChatName(chat)
  return (
    <Notice
      icon="globe"
      action={
        <>
          <Button kind="filled" onClick={acceptGeoAsk}>
            Да
          </Button>
          <Button onClick={dismissGeoAsk}>Нет</Button>
        </>
      }
    >
      {name} предлагает связь GPS. Видеть друг друга на карте?
      {isRoomJid(chat) && ` Вас увидят все в «${chatName}».`}
    </Notice>
  )
}

function GpsButton({ on }: { on: boolean }) {
  const [busy, watch] = useBusy()
  const toggle = () => void watch(setMyGeoSharing(!on)).catch((error: unknown) => showToast(userErrorText(error)))
  return (
    <Button key={String(on)} kind={on ? 'danger' : 'filled'} busy={busy} data-farewell onClick={toggle}>
      {on ? 'Выключить мой GPS' : 'Включить мой GPS'}
    </Button>
  )
}

function GpsLinkDialog({ link, children }: { link: GeoSession; children: ReactNode }) {
  const [compass, setCompass] = useState(false)
  const [picking, setPicking] = useState(false)
  const sharing = link.pins.filter((pin) => pin.sharing)
  const me = sharing.find((pin) => pin.mine)
  const map = useMapView({
    zoom: 15,
    height: 340,
    turn: compass ? -(me?.heading ?? 0) : 0,
    me,
    all: sharing,
    goal: link.meet,
  })

  const pickMeetPoint = (point: GeoPoint) => {
    setGeoMeetPoint(point)
    setPicking(false)
    showToast('Точка встречи поставлена')
  }
  return (
    <Dialog
      roomy
      title={`${TITLE} · ${useChatName(link.peer)}`}
      label={TITLE}
      actions={<GpsButton on={link.mySharing} />}
      onClose={closeGeoMap}
    >
      <div className="map-window">
        <GpsLinkMap
          link={link}
          map={map}
          compass={compass}
          onCompass={() => setCompass(!compass)}
          onPick={picking ? pickMeetPoint : undefined}
        />
        <div className="map-panel">
          <div className="map-people">
            {children}
            <GpsLinkPanel link={link} map={map} picking={picking} onPicking={() => setPicking(!picking)} />
          </div>
        </div>
      </div>
    </Dialog>
  )
}

/** The map of the GPS link, and the question of whoever proposes one. */
export function GpsLinkOverlay() {
  const link = useGeoSession()
  const ask = link?.pendingAsk && <GeoAsk {...link.pendingAsk} />
  if (link?.open) return <GpsLinkDialog link={link}>{ask}</GpsLinkDialog>
  return (
    ask && (
      // The user may be writing: it takes neither the focus nor the keys.
      <Overlay onDismiss={dismissGeoAsk} keeps={() => true}>
        <div className="geo-ask" role="dialog" aria-label={TITLE}>
          {ask}
        </div>
      </Overlay>
    )
  )
}
