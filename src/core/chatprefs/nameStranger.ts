import { withoutMarkPiles } from '@/core/incomingBounds'
import type { Contact } from '@/core/session/contact'
import { personOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'

/** The address comes first, where no long name pushes it out of sight. */
export const withAddress = (jid: string, name: string): string => `${jid} · ${name}`

/** The name that stands behind the address; none where a name stands alone. */
export const nameBehindAddress = ({ jid, name }: Pick<Contact, 'jid' | 'name'>): string | undefined =>
  name.startsWith(withAddress(jid, '')) ? name.slice(withAddress(jid, '').length) : undefined

/**
 * Lists somebody under the name that others give him. It may look like a friend's in a thousand ways, so it stands behind
 * his address until he is a contact. Whoever is known keeps his own, also when his chat was removed.
 */
export function nameStranger(jid: string, name: string, preview: string, ts: number): void {
  const { touchContact, setContactName } = useSession.getState()
  const isNew = personOf(jid) === undefined
  touchContact(jid, preview, ts)
  if (isNew && name.trim()) setContactName(jid, withAddress(jid, withoutMarkPiles(name.trim())))
}
