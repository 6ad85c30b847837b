import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { roomMemberName } from '@/core/chatprefs/roomNames'
import { useSession } from '@/core/session/sessionStore'
import { useFreshDeviceLists, useReadingGaps } from '@/crypto/screens/readingGaps'
import { useAllowedPeople } from '@/crypto/screens/recipientsReview'
import { Button } from '@/look/controls/Button'
import { Icon } from '@/look/icons/Icon'
import './widgets.css'

/** Whose new device doesn't get the user's messages in a room, and the way to confirm or refuse it. */
export function NewDeviceLine({ account, room }: { account: string; room: string }) {
  const allowed = useAllowedPeople(account, room)
  useFreshDeviceLists(allowed)
  const people = [...useReadingGaps(allowed)].flatMap(([jid, gap]) => (gap === 'newDevice' ? [jid] : []))
  const names = useSession(({ contacts }) => people.map((jid) => roomMemberName(contacts, room, jid)).join(', '))
  if (!names) return null
  return (
    <div className="composer-gate">
      <Icon name="lock" size={18} />
      <span role="status">{`Новое устройство: ${names}. Там вас не прочитают, пока вы не сверите отпечаток.`}</span>
      <Button onClick={() => openOmemoDevices(people[0]!)}>Устройства OMEMO</Button>
    </div>
  )
}
