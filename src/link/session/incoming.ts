import { chatName } from '@/core/chatprefs/chatName'
import type { LinkPacket } from '@/link/frames/packet'
import type { PairedDevice } from '@/link/pairing/pairCache'
import { ownNumber } from '@/link/session/linkAccount'
import { getLinkSession, type LinkSessionState } from '@/link/session/sessionState'
import { work } from '@/link/session/sessionWork'

/** A packet of a linked contact, with who it really came from. */
export interface IncomingPacket extends LinkPacket {
  /** The sender's bare JID. */
  peer: string
  /** His full address. */
  route: string
  /** The pair that the packet was opened with. */
  pair: PairedDevice
}

/** Whether the packet comes from the other side of the running request or session. */
export function isSessionPacket({ peer, sid, id, route }: IncomingPacket): boolean {
  const session = getLinkSession()
  return (
    session.peer === peer &&
    session.sid !== '' &&
    session.sid === sid &&
    (session.peerId === '' || session.peerId === id) &&
    (!work.route.includes('/') || work.route === route)
  )
}

/**
 * Both ask each other at once: the smaller number's request goes on, and the other device takes it in the place of its
 * own.
 */
export function givesWay({ peer, id }: IncomingPacket): boolean {
  const session = getLinkSession()
  return session.phase === 'out' && session.peer === peer && session.peerId === id && id < ownNumber()
}

/** A device can't turn into one of another kind: it would change who sees whose screen. */
export function isAskedKind({ kind }: IncomingPacket): boolean {
  const { peerKind } = getLinkSession()
  return peerKind === '' || peerKind === kind
}

/** What a session's state takes from the packet that asks for it. */
export const callerOf = ({ peer, id, kind, sid }: IncomingPacket): Partial<LinkSessionState> => ({
  peer,
  peerName: chatName(peer),
  peerId: id,
  peerKind: kind,
  sid,
})
