import { candidateContents, candidatesNotInSdp } from '@/cabinmedia/link/candidates'
import { jingleIq } from '@/calls/jingle/jingleIq'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import type { IceCredentials } from '@/calls/sdp/candidates'
import { sdpIceCredentials } from '@/calls/sdp/readSdp'
import type { Element } from '@/xmpp/client/createXmppClient'

/** Our end of a connection, as far as addresses matter. */
export interface CandidateEnd {
  readonly occupantJid: string
  readonly sid: string
  readonly webrtc: PeerMediaSession
  own: IceCredentials | null
  /** Our last description: the addresses in it aren't sent again. */
  toldSdp: string
  /** The other side's description is applied. */
  remoteSet: boolean
  pendingLocalIce: RTCIceCandidate[]
  pendingRemoteIce: RTCIceCandidateInit[]
}

/** What the other side is told from now on. */
export function noteOwnDescription(end: CandidateEnd, sdp: string): void {
  end.own = sdpIceCredentials(sdp)
  end.toldSdp = sdp
}

/** The signal with all addresses that our description didn't hold; none when there is nothing to tell. */
export function takeLocalIce(end: CandidateEnd, creator?: 'initiator' | 'responder'): Element | null {
  const { occupantJid, sid, own, toldSdp } = end
  const contents = own ? candidateContents(candidatesNotInSdp(end.pendingLocalIce, toldSdp), own, creator) : []
  end.pendingLocalIce = []
  return contents.length > 0 ? jingleIq(occupantJid, { action: 'transport-info', sid }, contents) : null
}

/** They wait for the description that they belong to. */
export async function addRemoteIce(end: CandidateEnd, candidates: readonly RTCIceCandidateInit[]): Promise<void> {
  if (!end.remoteSet) end.pendingRemoteIce.push(...candidates)
  else for (const candidate of candidates) await end.webrtc.addIceCandidate(candidate)
}

export function flushRemoteIce(end: CandidateEnd): Promise<void> {
  const waiting = end.pendingRemoteIce
  end.pendingRemoteIce = []
  return addRemoteIce(end, waiting)
}
