import { isLikelyMucJid } from '@/core/jid'
import { type Contact, isRoom } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

/** What is known of this person or room right now. */
export const contactOf = (jid: string): Contact | undefined => findContact(useSession.getState().contacts, jid)

/** Whether what is sent there goes to a room. */
export const isRoomJid = (jid: string): boolean => isRoom(contactOf(jid)) || isLikelyMucJid(jid)
