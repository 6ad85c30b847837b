import { log } from '@/core/log/logger'
import { untilSealed } from '@/link/frames/sendPacket'
import { revokeTrustedAccess } from '@/link/grants/trustedGrants'
import { pairedPeople } from '@/link/pairing/pairCache'
import { linkScopePrefix } from '@/link/pairing/pairScope'
import { revokeLinkPair } from '@/link/pairing/pairStore'
import { isRosterPerson, linkOwner, ownNumber } from '@/link/session/linkAccount'

/** Takes back all that lets somebody in: without the pair the password doesn't either. */
export async function shutOut(owner: string, number: string, peer: string): Promise<void> {
  revokeTrustedAccess(owner, number, peer)
  await untilSealed() // a session with him may just have ended, and he still hears of that
  await revokeLinkPair(owner, number, peer)
}

/** People who were removed from the contacts: who is taken back later, be it only to chat, would enter as before. */
export function shutOutFormer(isFormer: (person: string) => boolean): void {
  const [owner, number] = [linkOwner(), ownNumber()]
  const prefix = linkScopePrefix(owner, number)
  for (const peer of prefix ? pairedPeople(prefix).filter(isFormer) : [])
    shutOut(owner, number, peer).catch((error: unknown) => log.warn('link', 'a former pair stays', error))
}

/** The same for whom another device removed while this one was away. To be asked once the roster is there. */
export const findFormerContacts = (): void => shutOutFormer((peer) => !isRosterPerson(peer))
