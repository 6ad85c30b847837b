import { contactByJid } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { useContactLevel } from '@/look/ports'

/** Of somebody's profile, from 1 to 25. */
export function useProfileLevel(jid: string): number {
  const recorded = useContactLevel(jid)
  const known = useSession(({ contacts }) => contactByJid(contacts, jid)?.profileLevel)
  return recorded ?? known ?? 1
}
