import { SAVED_MESSAGES_NAME } from '@/core/ids'
import { bareJid, localPart } from '@/core/jid'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

export const SAVED_MESSAGES_HINT = 'Заметки для себя'

/** Everyone has a chat with oneself, as a notepad. A name of the user's own stays. */
export function ensureSavedMessagesContact(ownJid: string): void {
  const own = bareJid(ownJid)
  const { contacts, setContacts, setContactName } = useSession.getState()
  const known = findContact(contacts, own)
  if (!known) setContacts([{ jid: own, name: SAVED_MESSAGES_NAME }])
  else if (['', own, localPart(own)].includes(known.name)) setContactName(own, SAVED_MESSAGES_NAME)
}
