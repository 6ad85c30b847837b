import { bareJid, isJidShaped, jidDomain, jidResource } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { identityOf, ownAddressIn, roomOf } from '@/crypto/control/controlParties'

const MAX_JID_LENGTH = 1024

/** A full or bare address that a call signal may name. */
export const isCallJid = (jid: unknown): jid is string => isJidShaped(jid) && jid.length <= MAX_JID_LENGTH

/** The account behind an address: in a room only somebody whom the user confirmed, elsewhere only of our own server. */
export function peerIdentity(local: string, address: string): string | undefined {
  const account = bareJid(local)
  const room = roomOf(address)
  if (room) return jidResource(address) ? identityOf(account, address, room) : undefined
  return jidDomain(address) === jidDomain(account) ? bareJid(address) : undefined
}

/** Our own address in the room of an address; none outside of rooms. */
export function localRoomRoute(address: string): string | undefined {
  const room = roomOf(address)
  return room && ownAddressIn(room)
}

/** The device that would answer for an address. */
export function deviceRoute(local: string, address: string): string | undefined {
  const room = roomOf(address)
  if (!room) return address
  const identity = peerIdentity(local, address)
  const device = useSession.getState().resolveMucOccupantResource(room.jid, jidResource(address))
  return identity && isCallJid(device) && jidResource(device) && bareJid(device) === identity ? device : undefined
}
