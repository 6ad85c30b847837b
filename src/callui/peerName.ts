import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid, localPart } from '@/core/jid'
import type { Contact } from '@/core/session/contact'
import { contactByJid } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

const nameOf = (contact: Contact | undefined, jid: string) =>
  (contact && useChatPrefs.getState().displayName(contact).trim()) || localPart(jid) || bareJid(jid)

export const peerName = (jid: string): string => nameOf(contactByJid(useSession.getState().contacts, jid), jid)

/** As the list of chats calls him; somebody who isn't there by the name of his account. */
export function usePeerDisplayName(jid: string): string {
  const contact = useSession(({ contacts }) => contactByJid(contacts, jid))
  return useChatPrefs(() => nameOf(contact, jid))
}
