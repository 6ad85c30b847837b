import { getDecryptFailHint } from '@/crypto/manager/decryptMessage'
import { maybeAutoRepair } from '@/crypto/manager/omemoManager'
import { isKnownPerson } from '@/xmpp/roster/knownPeople'

/**
 * Renews the session with somebody whose signal didn't open, as after a restored backup. Texts that don't open do so
 * themselves, but some people only call. False when nothing was renewed, or it opened and was refused for what it said.
 */
export async function renewSession(peer: string, room?: string): Promise<boolean> {
  if (getDecryptFailHint(peer) === null || !isKnownPerson(peer, room)) return false
  return (await maybeAutoRepair(peer))?.ok === true
}
