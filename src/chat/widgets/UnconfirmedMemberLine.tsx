import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { Button } from '@/look/controls/Button'
import { Icon } from '@/look/icons/Icon'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import './widgets.css'

/** Whose new device keeps the user's texts in a room waiting, and the way to confirm it. */
export function UnconfirmedMemberLine({ room }: { room: string }) {
  const waiting = useTextOutbox((outbox) => outbox.unconfirmed[room])
  if (!waiting) return null
  return (
    <div className="composer-gate">
      <Icon name="lock" size={18} />
      <span role="status">{waiting.reason}</span>
      <Button onClick={() => openOmemoDevices(waiting.member)}>Устройства OMEMO</Button>
    </div>
  )
}
