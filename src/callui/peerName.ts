import { bareJid, localPart } from '@/core/jid'
import { contactByJid } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

const nameIn = (contacts: Parameters<typeof contactByJid>[0], jid: string) =>
  contactByJid(contacts, jid)?.name?.trim() || localPart(jid) || bareJid(jid)

export const peerName = (jid: string): string => nameIn(useSession.getState().contacts, jid)

/** The name of the roster; without one, that of the account. */
export const usePeerDisplayName = (jid: string): string => useSession(({ contacts }) => nameIn(contacts, jid))
