import type { Contact } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

/** What is known of this person or room right now. */
export const contactOf = (jid: string): Contact | undefined => findContact(useSession.getState().contacts, jid)
