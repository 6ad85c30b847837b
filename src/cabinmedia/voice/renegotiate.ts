import { isHeld, clearRecoveryTimers, terminateAndClose } from '@/cabinmedia/voice/peers'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import { callReport } from '@/calls/report/callReport'
import { log } from '@/core/log/logger'
import { setFields } from '@/core/setFields'

/** The connection to the server is lost: the repair begins when it is back, and doesn't count. */
export function deferRecovery(peer: PeerSession): void {
  log.info('call', '[room] recovery deferred – offline', { nick: peer.nick })
  if (peer.recovering) peer.recoveries = Math.max(0, peer.recoveries - 1)
  setFields(peer, { needsRecovery: true, recovering: false, awaitingReturn: false })
  clearRecoveryTimers(peer)
}

/** A fresh session takes the place of this one. */
export function renegotiatePeer(peer: PeerSession): void {
  const { stay, nick, sid } = peer
  if (!isHeld(peer)) return
  if (stay.offline) return deferRecovery(peer)
  if (peer.away) return terminateAndClose(peer)
  log.info('call', '[room] renegotiate peer', { nick, sid })
  callReport('info', `${nick}: новая сессия`)
  terminateAndClose(peer)
  stay.callMember(nick)
}
