import type { CabinPeerSample } from '@/cabinmedia/voice/cabinPeerSample'
import { countTracks, sampleMedia } from '@/cabinmedia/voice/voiceSamples'
import { negotiationSnapshot } from '@/calls/ice/negotiationSnapshot'
import { endRobot, isHeld, type RobotPeer, robotPeers } from '@/music/robot/robotPeer'
import { danceReceiver, danceStream, isPlayed } from '@/music/robot/robotPlayback'
import { forgetListener, stopSending, syncSending } from '@/music/robot/sendRobot'
import { forgetInvites, handleRobotIq } from '@/music/robot/takeRobot'

function endAll(occupantJid?: string): void {
  forgetInvites(occupantJid)
  if (occupantJid === undefined) stopSending()
  else forgetListener(occupantJid)
  for (const peer of robotPeers.values())
    if (occupantJid === undefined || peer.occupantJid === occupantJid) endRobot(peer, 'success')
}

async function sample(peer: RobotPeer): Promise<CabinPeerSample | null> {
  const { nick, role, webrtc, remoteSet, failure, localSignalAcknowledged, iceIssues } = peer
  const isSender = role === 'send'
  const media = await sampleMedia(webrtc)
  if (!isHeld(peer)) return null
  const sentTracks = webrtc.pc.getSenders().flatMap(({ track }) => (track?.kind === 'audio' ? [track] : []))
  return {
    identity: peer,
    nick,
    kind: isSender ? 'tresic-send' : 'tresic-receive',
    state: failure ? 'failed' : webrtc.pc.connectionState,
    ...(failure && { failure }),
    retryAttempt: 0,
    signaling: !isSender || remoteSet ? 'authenticated' : 'pending',
    negotiation: negotiationSnapshot(webrtc.pc, isSender ? 'outgoing' : 'incoming', localSignalAcknowledged, iceIssues),
    media,
    localAudio: countTracks(new MediaStream(sentTracks)),
    remoteAudio: countTracks(webrtc.remoteStream),
    playing: isPlayed(peer),
  }
}

/** The sound of a member's program or tab, on connections of its own beside the voices. */
export const cabinRobotStream = {
  handleIq: handleRobotIq,
  syncSending,
  stopSending,
  stopAll: () => endAll(),
  dropOccupant: (occupantJid: string) => endAll(occupantJid),
  danceStream,
  danceReceiver,
  /** All connections of that sound in a room at this moment, for the cabin's journal. */
  async sampleCabinDiagnostics(room: string): Promise<CabinPeerSample[]> {
    const peers = [...robotPeers.values()].filter((peer) => peer.room === room)
    return (await Promise.all(peers.map(sample))).filter((one) => one !== null)
  },
}
