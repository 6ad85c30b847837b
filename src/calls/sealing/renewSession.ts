import { maybeAutoRepair } from '@/crypto/manager/omemoManager'
import type { Closed } from '@/xmpp/ports'
import { isKnownPerson } from '@/xmpp/roster/knownPeople'

/**
 * Renews the session with somebody whose signal didn't open, as after a restored backup. Texts that don't open do so
 * themselves, but some people only call. False when nothing was renewed: it wasn't closed (`why` is missing), or its
 * device waits for the user's word, which no new session would replace.
 */
export async function renewSession(peer: string, why: Closed['why'] | undefined, room?: string): Promise<boolean> {
  if (why === undefined || why === 'decision' || !isKnownPerson(peer, room)) return false
  return (await maybeAutoRepair(peer))?.ok === true
}
