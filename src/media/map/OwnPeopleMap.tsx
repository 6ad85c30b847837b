import { useMemo } from 'react'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { Dialog } from '@/look/dialogs/Dialog'
import { useGeoShareStatus } from '@/media/location/liveSharing'
import { useDomvaraPositions } from '@/media/location/peoplePositions'
import { usePlaceChoice } from '@/media/location/placeChoice'
import type { CabinPerson } from '@/media/map/matchPosition'
import { cabinEntries, contactEntries } from '@/media/map/peopleEntries'
import { OwnPlaceButton, PeopleOnMap } from '@/media/map/PeopleOnMap'
import { closeDomvaraMap } from '@/media/map/peopleMap'
import { useNow } from '@/media/map/useNow'
import { useLinkedViewer } from '@/media/map/useOwnSharerNames'

function useStatusText(): string {
  const share = usePlaceChoice(({ geoShare }) => geoShare)
  const { fix, error } = useGeoShareStatus()
  const isLinked = useLinkedViewer() !== ''
  if (!share) return isLinked ? 'GPS включён' : 'GPS выключен'
  return error ?? (fix ? 'GPS включён' : 'ждём тремзор')
}

/** With a light that tells whether the user's own place is known. */
function MapTitle({ title }: { title: string }) {
  const { fix } = useGeoShareStatus()
  const status = useStatusText()
  return (
    <>
      <small className="people-map-brand">ТРЕМЗОР · РЯДОМ</small>
      {title}
      <i className={`people-map-light${fix ? ' people-map-live' : ''}`} role="img" title={status} aria-label={status} />
    </>
  )
}

type OwnPeopleMapProps =
  | { variant: 'overlay' }
  /** Inside a cabin's screen, with those who are there. `room`: the cabin's JID. */
  | { variant: 'room'; people: readonly CabinPerson[]; room: string }

/** Where the user's own people are. */
export function OwnPeopleMap(props: OwnPeopleMapProps) {
  const positions = useDomvaraPositions()
  const own = useSession(({ jid }) => bareJid(jid))
  const contacts = useSession((session) => session.contacts)
  const now = useNow()
  const people = props.variant === 'room' ? props.people : undefined
  const room = props.variant === 'room' ? props.room : undefined
  const entries = useMemo(() => {
    const known = { positions, own, now }
    return people ? cabinEntries(people, room, known) : contactEntries(contacts, known)
  }, [positions, own, now, people, room, contacts])

  const shown = { entries, positions, now }
  return people ? (
    <section className="people-map">
      <h3>
        <MapTitle title="Кто где" />
      </h3>
      <PeopleOnMap {...shown} ownPlaceButton={<OwnPlaceButton />} />
    </section>
  ) : (
    <Dialog
      roomy
      title={<MapTitle title="Свои на карте" />}
      label="Карта"
      // On a phone a toast moves whatever stands in the page.
      actions={<OwnPlaceButton />}
      onClose={closeDomvaraMap}
    >
      <PeopleOnMap {...shown} />
    </Dialog>
  )
}
