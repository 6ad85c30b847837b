import type { CandidateEnd } from '@/cabinmedia/link/candidateQueue'
import { jingleIq } from '@/calls/jingle/jingleIq'
import { sdpToJingleContents } from '@/calls/sdp/sdpToJingle'
import { sendSealedCallIq } from '@/calls/sealing/sealedReplies'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

/** Our end of a connection that one member agrees on with another. */
export interface SignalledEnd extends CandidateEnd {
  localOfferSdp: string
  /** The other side has our description: addresses may follow. */
  jingleReady: boolean
  localSignalAcknowledged: boolean
}

/** Nothing is agreed on yet. */
export const newEnd = (): Omit<SignalledEnd, 'occupantJid' | 'sid' | 'webrtc'> => ({
  own: null,
  toldSdp: '',
  localOfferSdp: '',
  remoteSet: false,
  jingleReady: false,
  localSignalAcknowledged: false,
  pendingLocalIce: [],
  pendingRemoteIce: [],
})

interface Delivery {
  isCurrent: () => boolean
  initiator?: string
  /** What stands before all else. */
  first?: Element[]
}

/** Sends an offer or answer; false when the link ended meanwhile. Rejects with what the other side has against it. */
export async function deliverDescription(
  end: SignalledEnd,
  action: 'session-initiate' | 'session-accept',
  sdp: string,
  { isCurrent, initiator = getLocalJid() ?? '', first = [] }: Delivery,
): Promise<boolean> {
  const isOffer = action === 'session-initiate'
  const { contents, group } = sdpToJingleContents(sdp, isOffer ? 'initiator' : 'responder')
  const responder = !isOffer && { responder: getLocalJid() ?? '' }
  const children = [...first, ...(group ? [group] : []), ...contents]
  const iq = jingleIq(end.occupantJid, { action, sid: end.sid, initiator, ...responder }, children)
  if (!isCurrent()) return false
  await sendSealedCallIq(iq, isCurrent)
  if (!isCurrent()) return false
  end.localSignalAcknowledged = true
  end.jingleReady = true
  return true
}
