import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { localPart } from '@/core/jid'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

/** What the list calls a chat, for questions and menus that cover its row. */
export function chatName(jid: string): string {
  const { contacts, jid: account } = useSession.getState()
  const contact = findContact(contacts, jid)
  return contact ? useChatPrefs.getState().displayName(contact, account) : localPart(jid) || jid
}
