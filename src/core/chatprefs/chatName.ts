import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { localPart, sameBareJid } from '@/core/jid'
import { contactByJid, findPerson } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

/* What the user calls somebody. Whoever writes a name on the screen asks here, or `displayName` with the contact at hand. */

/** Only what he chose himself, on this device; empty for most. */
export const givenName = (jid: string | undefined): string => (jid && useChatPrefs.getState().get(jid).nickname) || ''

/** As the list of chats calls a person or a group. */
export function chatName(jid: string): string {
  const session = useSession.getState()
  const contact = findPerson(session, jid)
  return contact ? useChatPrefs.getState().displayName(contact, session.jid) : givenName(jid) || localPart(jid) || jid
}

/** Somebody who is seen or heard in a room: whoever has no name from the user has the one that he chose there. */
export const nameInRoom = (
  room: string,
  nick: string,
  jid = useSession.getState().resolveMucOccupantJid(room, nick),
): string => givenName(jid) || nick

/** Somebody who may read or enter a room: a nick, which anybody can choose, counts only for who is no contact. */
export function memberName(room: string, jid: string): string {
  const session = useSession.getState()
  const { mucMembers } = contactByJid(session.contacts, room) ?? {}
  const nick = () => mucMembers?.find((member) => sameBareJid(member.jid, jid))?.nick
  return givenName(jid) || findPerson(session, jid)?.name || nick() || jid
}

/** A text with names in it, for a screen: it changes with the contacts and with what the user calls them. */
export function useNames(read: () => string): string {
  useSession(read)
  return useChatPrefs(read)
}

export const useChatName = (jid: string): string => useNames(() => chatName(jid))
