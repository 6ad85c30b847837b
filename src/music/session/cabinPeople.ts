import { type Contact } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

export const cabinContact = (room: string): Contact | undefined => findContact(useSession.getState().contacts, room)

/** How the room calls the user; empty while he has no place there. */
export const nickOf = (room: string): string => cabinContact(room)?.mucNick ?? ''

/** The room has told that the user is there. */
export function isListedIn(room: string): boolean {
  const { mucJoined, mucNick, mucOccupants = [] } = cabinContact(room) ?? {}
  return Boolean(mucJoined && mucNick && mucOccupants.includes(mucNick))
}
