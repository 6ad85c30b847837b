import { takeLocalIce } from '@/cabinmedia/link/candidateQueue'
import { TOGETHER_MS } from '@/cabinmedia/link/candidates'
import { endSession, sendJingle, type TerminateReason } from '@/cabinmedia/link/sendJingle'
import { isCurrentStay } from '@/cabinmedia/voice/currentStay'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'

/* What every step with a session needs: whether it is still there, its timers, its addresses, its end. */

/** Still the member's session, in whatever state. */
export const isHeld = (peer: PeerSession): boolean => peer.stay.peers.get(peer.sid) === peer
export const isCurrentPeer = (peer: PeerSession): boolean => isHeld(peer) && isCurrentStay(peer.stay)
export const isConnected = ({ webrtc }: PeerSession): boolean => webrtc.pc.connectionState === 'connected'

/** The other side knows of the session, so that it must hear of its end. */
const peerHasRemoteSession = (peer: PeerSession): boolean =>
  peer.direction === 'incoming' ||
  peer.localSignalAcknowledged ||
  peer.jingleReady ||
  peer.remoteSet ||
  peer.everConnected

type TimerName = keyof PeerSession['timers']

export function stopPeerTimer({ timers }: PeerSession, ...names: TimerName[]): void {
  for (const name of names) {
    clearTimeout(timers[name])
    delete timers[name]
  }
}

/** In place of the one before it; never runs for a session that is gone. */
export function startPeerTimer(peer: PeerSession, name: TimerName, ms: number, run: () => void): void {
  stopPeerTimer(peer, name)
  peer.timers[name] = setTimeout(() => {
    delete peer.timers[name]
    if (isHeld(peer)) run()
  }, ms)
}

export const clearRecoveryTimers = (peer: PeerSession): void => stopPeerTimer(peer, 'recover', 'disconnect')

/** The own microphone goes on: it belongs to everybody. */
export function closePeer(peer: PeerSession, { quiet = false } = {}): void {
  const { stay, sid, occupantJid, webrtc } = peer
  stopPeerTimer(peer, 'connect', 'recover', 'disconnect', 'away', 'candidates')
  webrtc.close()
  if (isHeld(peer)) stay.peers.delete(sid)
  if (stay.byOccupant.get(occupantJid) === peer) stay.byOccupant.delete(occupantJid)
  if (!quiet) emitVoice()
}

/** Settles when the goodbye is written. */
export async function tellPeerEnd(peer: PeerSession, reason: TerminateReason): Promise<void> {
  if (!peer.stay.offline && peerHasRemoteSession(peer)) await endSession(peer.occupantJid, peer.sid, reason)
}

export function terminateAndClose(peer: PeerSession): void {
  void tellPeerEnd(peer, 'connectivity-error')
  closePeer(peer)
}

const mayTellIce = ({ own, jingleReady, restart, stay }: PeerSession) => own && jingleReady && !restart && !stay.offline

/** What our description didn't hold yet. Does nothing while the other side couldn't use it. */
export function flushLocalIce(peer: PeerSession): void {
  const iq = isHeld(peer) && mayTellIce(peer) && takeLocalIce(peer)
  if (!iq) return
  peer.sentIqIds.add(iq.attrs.id!)
  void sendJingle(iq)
}

export function queueLocalIce(peer: PeerSession, candidate: RTCIceCandidate): void {
  peer.pendingLocalIce.push(candidate)
  if (peer.pendingLocalIce.length === 1) startPeerTimer(peer, 'candidates', TOGETHER_MS, () => flushLocalIce(peer))
}
