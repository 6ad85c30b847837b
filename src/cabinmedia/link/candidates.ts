import { candidateTransportInfo, type IceCredentials, sdpCandidateKey, sdpCandidateKeys } from '@/calls/sdp/candidates'
import { jingleTransports } from '@/calls/sdp/jingleToSdp'
import type { Element } from '@/xmpp/client/createXmppClient'

/** Each signal is encrypted and answered: addresses that come at once go together. */
export const TOGETHER_MS = 50

/** The addresses that the other side doesn't know from our description yet. */
export function candidatesNotInSdp<C extends { candidate: string }>(candidates: readonly C[], sdp: string): C[] {
  const told = new Set(sdpCandidateKeys(sdp))
  return candidates.filter(({ candidate }) => !told.has(sdpCandidateKey(candidate) ?? ''))
}

/** Contents for a transport-info, one for each address; those of older credentials are of no use any more. */
export const candidateContents = (
  candidates: readonly RTCIceCandidate[],
  own: IceCredentials,
  creator?: 'initiator' | 'responder',
): Element[] =>
  candidates
    .filter(({ usernameFragment }) => !usernameFragment || usernameFragment === own.ufrag)
    .flatMap((candidate) => candidateTransportInfo(candidate.sdpMid || '0', candidate, own, creator) ?? [])

/** The addresses in a signal of the other side. Throws on damaged ones. */
export const remoteCandidates = (jingle: Element): RTCIceCandidateInit[] =>
  jingleTransports(jingle).flatMap(({ name, ufrag, candidates }) => {
    const sdpMid = !name || name === 'audio' ? '0' : name
    const sdpMLineIndex = /^\d+$/.test(sdpMid) ? Number(sdpMid) : 0
    return candidates.map((candidate) => ({
      candidate,
      sdpMid,
      sdpMLineIndex,
      ...(ufrag && { usernameFragment: ufrag }),
    }))
  })
