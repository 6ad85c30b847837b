import type { CabinPeerSample, TrackCounts } from '@/cabinmedia/voice/cabinPeerSample'
import { hasLiveMicrophone } from '@/cabinmedia/microphone/outboundMicrophone'
import { enteredStay, isCurrentStay } from '@/cabinmedia/voice/currentStay'
import { signalingFailureCode } from '@/cabinmedia/voice/failureCodes'
import { isHeld } from '@/cabinmedia/voice/peers'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import { negotiationSnapshot } from '@/calls/ice/negotiationSnapshot'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'

/** More than ten never talk in one room. */
const MOST_SAMPLES = 10

export function countTracks(stream: MediaStream | null): TrackCounts {
  const live = (stream?.getAudioTracks() ?? []).filter(({ readyState }) => readyState === 'live')
  return {
    live: live.length,
    enabled: live.filter(({ enabled }) => enabled).length,
    muted: live.filter(({ muted }) => muted).length,
  }
}

/** What a connection carries; the own screen's sound has no place in a room. */
export async function sampleMedia(webrtc: PeerMediaSession): Promise<CabinPeerSample['media']> {
  const sample = await webrtc.sampleMediaDiagnostics()
  if (!sample) return null
  const { systemAudio: _, ...media } = sample
  return media
}

/** The connection itself only knows the microphone with which it began. */
async function sampleVoice({ stay, webrtc }: PeerSession): Promise<CabinPeerSample['media']> {
  const media = await sampleMedia(webrtc)
  return media && { ...media, microphone: stay.micOn && hasLiveMicrophone(stay) }
}

async function samplePeer(peer: PeerSession): Promise<CabinPeerSample | null> {
  const { stay, nick, webrtc, state, error, initialRetry, occupantJid, remoteSet, direction } = peer
  const media = await sampleVoice(peer)
  if (!isHeld(peer) || !isCurrentStay(stay)) return null
  const acknowledged = peer.localSignalAcknowledged
  return {
    identity: webrtc,
    nick,
    kind: 'voice',
    state: state === 'failed' ? 'failed' : webrtc.pc.connectionState,
    ...(error && { failure: signalingFailureCode(error) }),
    ...(initialRetry && { retry: initialRetry }),
    retryAttempt: stay.initialRetries.get(occupantJid) ?? 0,
    signaling: remoteSet ? 'authenticated' : 'pending',
    negotiation: negotiationSnapshot(webrtc.pc, direction, acknowledged, peer.iceCandidateIssues),
    media,
    localAudio: countTracks(stay.localStream),
    remoteAudio: countTracks(webrtc.remoteStream),
  }
}

/** All connections of the voice at this moment, for the cabin's journal. */
export async function sampleCabinDiagnostics(): Promise<CabinPeerSample[]> {
  const peers = [...(enteredStay()?.peers.values() ?? [])].slice(0, MOST_SAMPLES)
  return (await Promise.all(peers.map(samplePeer))).filter((sample) => sample !== null)
}

/** How the connection does that brings a camera's picture. */
export async function peekMediaDiagnostics(picture: MediaStream): Promise<CabinPeerSample['media']> {
  const [track] = picture.getVideoTracks()
  const peers = [...(enteredStay()?.peers.values() ?? [])]
  const peer = track && peers.find(({ webrtc }) => webrtc.remoteStream.getVideoTracks().includes(track))
  const media = peer ? await sampleVoice(peer) : null
  return peer && isHeld(peer) ? media : null
}
