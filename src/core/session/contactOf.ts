import { useMemo } from 'react'
import { isLikelyMucJid } from '@/core/jid'
import { type Contact, isRoom } from '@/core/session/contact'
import { findContact, findPerson, rosterPeople } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

/** What is known of this person or room right now. */
export const contactOf = (jid: string): Contact | undefined => findContact(useSession.getState().contacts, jid)

/** The same, also for whom the list of chats leaves out because his chat was removed: whoever asks who somebody is. */
export const personOf = (jid: string): Contact | undefined => findPerson(useSession.getState(), jid)

/** The devices of his that are online, the one to call first before the others. */
export const resourcesOf = (jid: string): readonly string[] => personOf(jid)?.resources ?? []

const NOBODY: Contact[] = []

/** The contacts, for a screen on which the user chooses some. Presence moves them all the time: ask while it is open. */
export function useRosterPeople(isOpen = true): Contact[] {
  const contacts = useSession((session) => (isOpen ? session.contacts : NOBODY))
  const unlisted = useSession((session) => (isOpen ? session.unlisted : NOBODY))
  return useMemo(() => rosterPeople({ contacts, unlisted }), [contacts, unlisted])
}

/** Whether what is sent there goes to a room. */
export const isRoomJid = (jid: string): boolean => isRoom(contactOf(jid)) || isLikelyMucJid(jid)
