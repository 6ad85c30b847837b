import { useEffect } from 'react'
import { CabinVisibilityDialog } from '@/cabinui/dialogs/CabinVisibilityDialog'
import { CircleMembersDialog } from '@/cabinui/dialogs/CircleMembersDialog'
import { useCabinAccess } from '@/cabinui/people/cabinAccess'
import type { OpenCabin } from '@/cabinui/screen/useOpenCabin'
import { useCabinPeople } from '@/cabinui/useCabinPeople'
import { chatName } from '@/core/chatprefs/chatName'
import { fetchMucRoster } from '@/xmpp/rooms/roomMembers'

interface CabinAccessDialogProps {
  cabin: OpenCabin
  onClose: () => void
}

/** Who may see the cabin. Its creator changes that; in a circle's cabin one only looks. */
export function CabinAccessDialog({ cabin, onClose }: CabinAccessDialogProps) {
  const { room, isCircle, account, mine, groupRevision } = cabin
  const people = useCabinPeople()
  if (isCircle)
    return <CircleMembersDialog key={groupRevision} room={room} people={people} me={account} onClose={onClose} />
  return mine && <OwnCabinAccess cabin={cabin} people={people} onClose={onClose} />
}

function OwnCabinAccess({
  cabin: { room, name, cabin, account },
  people,
  onClose,
}: CabinAccessDialogProps & { people: ReturnType<typeof useCabinPeople> }) {
  const { granted, busy, toggle } = useCabinAccess(cabin, room, name)
  useEffect(() => {
    fetchMucRoster(room).catch(() => {}) // what is known of the members stays
  }, [room])
  // Whoever left the contacts can still enter.
  const known = new Set([account, ...people.map(({ jid }) => jid)])
  const others = [...granted].filter((jid) => !known.has(jid)).map((jid) => ({ jid, name: chatName(jid) }))
  const everyone = [...people, ...others]
  return (
    <CabinVisibilityDialog
      people={everyone}
      granted={granted}
      busy={busy ?? null}
      onToggle={(jid, on) => void toggle(jid, on, everyone.find((person) => person.jid === jid)?.name ?? jid)}
      onClose={onClose}
    />
  )
}
