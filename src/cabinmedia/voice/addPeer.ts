import { offerVideo } from '@/cabinmedia/camera/outboundVideo'
import { newEnd } from '@/cabinmedia/link/deliverDescription'
import { occupantJid } from '@/cabinmedia/voice/currentStay'
import { armPeerConnectTimer } from '@/cabinmedia/voice/failures'
import { isCurrentPeer, queueLocalIce } from '@/cabinmedia/voice/peers'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import { onConnectionState } from '@/cabinmedia/voice/recovery'
import type { Stay } from '@/cabinmedia/voice/stay'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { outboundStream } from '@/cabinmedia/microphone/outboundMicrophone'
import { noteCandidateIssue } from '@/calls/ice/candidateIssues'
import { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { callReport } from '@/calls/report/callReport'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'

/** A server that merely can't be reached over one of the device's networks. */
const UNREACHED = 701

/** Opens a connection to a member; whoever asked makes or answers the offer. */
export function addPeer(stay: Stay, nick: string, sid: string, direction: PeerSession['direction']): PeerSession {
  if (!stay.localStream) throw new Error('room call without local stream')
  const webrtc = new PeerMediaSession(stay.iceServers, {
    onRemoteStream: () => emitVoice(),
    onConnectionState: (state) => onConnectionState(peer, state),
    onIceCandidate: (candidate) => queueLocalIce(peer, candidate),
    onIceCandidateError(error) {
      if (!isCurrentPeer(peer)) return
      peer.iceCandidateIssues = noteCandidateIssue(peer.iceCandidateIssues, error)
      const code = error.errorCode
      if (code === UNREACHED) return
      log.warn('call', '[room] ICE candidate error', { code })
      callReport('error', `${nick}: сервер связи отказал (код ${code})`)
    },
  })
  const peer: PeerSession = {
    stay,
    nick,
    occupantJid: occupantJid(stay, nick),
    person: bareJid(useSession.getState().resolveMucOccupantJid(stay.room, nick)),
    sid,
    direction,
    webrtc,
    state: 'connecting',
    ...newEnd(),
    sentIqIds: new Set(),
    initiateSentAt: 0,
    remoteAnswerApplying: false,
    remoteUfrags: [],
    iceCandidateIssues: [],
    everConnected: false,
    mediaConnectStarted: false,
    recovering: false,
    recoveries: 0,
    needsRecovery: false,
    brokenAt: 0,
    awaitingReturn: false,
    restart: null,
    away: null,
    timers: {},
  }
  webrtc.adoptLocalStream(outboundStream(stay))
  if (direction === 'outgoing') offerVideo(stay, nick, webrtc)
  stay.peers.set(sid, peer)
  stay.byOccupant.set(peer.occupantJid, peer)
  armPeerConnectTimer(peer)
  emitVoice()
  return peer
}
