import { isCurrentStay, occupantJid, readyMembers } from '@/cabinmedia/voice/currentStay'
import { closePeer, isCurrentPeer } from '@/cabinmedia/voice/peers'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import type { Stay } from '@/cabinmedia/voice/stay'
import { onAnnounced } from '@/core/appBus'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { isConfirmedRoomRecipient } from '@/crypto/trust/roomRecipients'

/**
 * Whether the session failed for want of trust, on either side: a new device can't open what was sealed before it was
 * confirmed, and refuses it.
 */
const waitsForTrust = (peer: PeerSession): boolean =>
  isCurrentPeer(peer) &&
  !peer.everConnected &&
  peer.state === 'failed' &&
  !peer.recovering &&
  (peer.failureOrigin === 'initial-security' || peer.failureOrigin === 'initial-authorization')

/** Calls members again whom the user has just allowed. */
function retryAfterTrust(stay: Stay, account: string, recipients: readonly string[], fromRoomReview: boolean): void {
  if (!isCurrentStay(stay) || stay.joining || stay.offline || bareJid(account) !== stay.account) return
  const allowed = new Set(recipients.map(bareJid))
  const { resolveMucOccupantJid } = useSession.getState()
  for (const nick of readyMembers(stay)) {
    const person = bareJid(resolveMucOccupantJid(stay.room, nick))
    if (!allowed.has(person) || !isConfirmedRoomRecipient(stay.account, stay.room, person)) continue
    const peer = stay.byOccupant.get(occupantJid(stay, nick))
    if (peer ? !waitsForTrust(peer) : !fromRoomReview) continue
    if (peer) closePeer(peer)
    stay.callMember(nick)
  }
}

/** Whoever may not read the user any more doesn't hear him either: he stands there like one who was refused before. */
function endRefused(stay: Stay): void {
  const refused = [...stay.peers.values()].filter(
    ({ person, failureOrigin }) =>
      person && failureOrigin !== 'initial-security' && !isConfirmedRoomRecipient(stay.account, stay.room, person),
  )
  for (const peer of refused) {
    closePeer(peer)
    if (stay.readyNicks.has(peer.nick)) stay.callMember(peer.nick)
  }
}

export function followTrust(stay: Stay): void {
  stay.cleanUps.push(
    onAnnounced('tremzor-room-recipients', ({ account, room, recipients }) => {
      if (bareJid(room) !== stay.room || bareJid(account) !== stay.account) return
      endRefused(stay)
      retryAfterTrust(stay, account, recipients, true)
    }),
    onAnnounced('tremzor-omemo-device-verified', ({ account, peer }) => retryAfterTrust(stay, account, [peer], false)),
  )
}
