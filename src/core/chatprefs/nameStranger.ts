import { withoutMarkPiles } from '@/core/incomingBounds'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

/**
 * Lists somebody under the name that others give him. It may look like a friend's in a thousand ways, so his address
 * comes first, where no long name pushes it out of sight, until he is a contact. Whoever is listed keeps his own.
 */
export function nameStranger(jid: string, name: string, preview: string, ts: number): void {
  const { contacts, touchContact, setContactName } = useSession.getState()
  const isNew = findContact(contacts, jid) === undefined
  touchContact(jid, preview, ts)
  if (isNew && name.trim()) setContactName(jid, `${jid} · ${withoutMarkPiles(name.trim())}`)
}
