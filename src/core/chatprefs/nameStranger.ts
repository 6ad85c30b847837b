import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { searchForm } from '@/core/searchForm'

/**
 * Lists somebody under the name that others give him. Whoever is there already keeps his own, and one who comes under
 * the name of another stays an address: he would pass for him.
 */
export function nameStranger(jid: string, name: string, preview: string, ts: number): void {
  const { contacts, jid: own, touchContact, setContactName } = useSession.getState()
  const { displayName } = useChatPrefs.getState()
  const isTaken = () => contacts.some((other) => searchForm(displayName(other, own)) === searchForm(name.trim()))
  const isNamed = findContact(contacts, jid) !== undefined || isTaken()
  touchContact(jid, preview, ts)
  if (!isNamed) setContactName(jid, name)
}
