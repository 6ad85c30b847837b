/*
 * Gathers the subscribed people of the roster, without the user himself, by bare address and shown
 * name. The list passes from the stores to the memo as a JSON string, so a change that leaves
 * addresses and names alone gives back the same array.
 */
import { useMemo } from 'react'
import { isSubscribedPerson } from '@/cabins/invites/inviteTrust'
import { useNames } from '@/core/chatprefs/chatName'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import type { NamedContact } from '@/core/session/filterContacts'
import { rosterPeople } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

/** Whom a cabin can be opened to. The same list while presence and typing marks move the contacts. */
export function useCabinPeople(): readonly NamedContact[] {
  const told = useNames(() => {
    const session = useSession.getState()
    const own = bareJid(session.jid)
    const { displayName } = useChatPrefs.getState()
    const names = new Map<string, string>()
    for (const contact of rosterPeople(session)) {
      const person = bareJid(contact.jid)
      // Keyed by bare address: two contacts of one person become one entry with the later name.
      if (isSubscribedPerson(contact) && person !== own) names.set(person, displayName(contact))
    }
    return JSON.stringify([...names])
  })
  return useMemo(() => (JSON.parse(told) as [string, string][]).map(([jid, name]) => ({ jid, name })), [told])
}
