import { log } from '@/core/log/logger'
import { untilSealed } from '@/link/frames/sendPacket'
import { pairedPeople } from '@/link/pairing/pairCache'
import { linkScopePrefix } from '@/link/pairing/pairScope'
import { revokeLinkPair } from '@/link/pairing/pairStore'
import { isRosterPerson, linkOwner, ownNumber } from '@/link/session/linkAccount'
import { isRosterLoaded } from '@/xmpp/roster/knownPeople'

async function breakPair(owner: string, number: string, peer: string): Promise<void> {
  await Promise.resolve() // a session with him ends in this moment, and he still hears of that
  await untilSealed()
  await revokeLinkPair(owner, number, peer)
}

/**
 * Breaks the pairs with people who were removed, on whatever device: who is taken back later, be it only to chat, would
 * enter as before.
 */
export function forgetFormerContacts(): void {
  const [owner, number] = [linkOwner(), ownNumber()]
  const prefix = isRosterLoaded() && linkScopePrefix(owner, number)
  if (!prefix) return
  for (const peer of pairedPeople(prefix))
    if (!isRosterPerson(peer))
      breakPair(owner, number, peer).catch((error: unknown) => log.warn('link', 'a former pair stays', error))
}
