import type { ChatPrefEntry } from '@/core/chatprefs/chatPrefEntry'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { changeContact, patchContact } from '@/core/session/contactList'
import type { GetSession, SetSession } from '@/core/session/sessionState'

/** How many of a chat's messages wait to be read, and up to where it has been: in the list, and for the next start. */
export function setUnread(
  set: SetSession,
  get: GetSession,
  peer: string,
  unread: number,
  read: Pick<ChatPrefEntry, 'readUpToId' | 'readUpToTs'> = {},
): void {
  const { contacts } = get()
  const next = changeContact(contacts, peer, (contact) => patchContact(contact, { unread }))
  if (next !== contacts) set({ contacts: next })
  useChatPrefs.getState().setReadState(peer, { ...read, unread })
}
