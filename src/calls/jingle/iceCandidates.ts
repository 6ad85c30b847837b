import { midOfContent } from '@/calls/jingle/contentMids'
import { addKeys, type Negotiation } from '@/calls/jingle/negotiation'
import { notifyJingle } from '@/calls/jingle/sendJingle'
import { type Call, callTimer } from '@/calls/lifecycle/call'
import { isGoing } from '@/calls/lifecycle/currentCall'
import { callReport } from '@/calls/report/callReport'
import {
  candidateLine,
  candidateTransportInfo,
  jingleCandidateKeys,
  sdpCandidateKey,
  transportCandidates,
} from '@/calls/sdp/candidates'
import { contentTransport } from '@/calls/sdp/jingleToSdp'
import { sdpUfrags } from '@/calls/sdp/restartRules'
import { type ContentRef, defaultContentRef } from '@/calls/sdp/sdpToJingle'
import type { Element } from '@/xmpp/client/createXmppClient'

/** Each signal is encrypted for all devices of both people: what comes at once goes together. */
const TOGETHER_MS = 50

/** What the peer calls a section: the one of the picture may have got its own name. */
export const contentRefFor = (call: Call, mid: string): ContentRef =>
  call.video.content?.mid === mid
    ? { name: call.video.content.name, creator: call.video.content.creator }
    : defaultContentRef(mid)

/** Sends an own address as soon as the description that it belongs to has left. */
export function sendLocalIce(call: Call, candidate: RTCIceCandidate): void {
  const { negotiation } = call
  negotiation.waitingLocal.push(candidate)
  if (negotiation.flushesSoon) return
  negotiation.flushesSoon = true
  callTimer(call, TOGETHER_MS, () => {
    negotiation.flushesSoon = false
    flushLocalIce(call)
  })
}

export function flushLocalIce(call: Call): void {
  const { negotiation, restart, peerFullJid, session } = call
  const { own, waitingLocal, sentKeys, toldKeys } = negotiation
  if (!isGoing(call) || !peerFullJid || !own || !negotiation.localSent || restart.holdLocalIce) return
  const isOfNext = ({ usernameFragment }: RTCIceCandidate) =>
    Boolean(usernameFragment) && usernameFragment !== own.ufrag
  negotiation.waitingLocal = restart.turn ? waitingLocal.filter(isOfNext) : []

  const contents = new Map<string, Element>()
  for (const candidate of waitingLocal) {
    const key = sdpCandidateKey(candidate.candidate)
    if (isOfNext(candidate) || !key || toldKeys.has(key)) continue
    const { name, creator } = contentRefFor(call, candidate.sdpMid ?? '0')
    const content = candidateTransportInfo(name, candidate, own, creator)
    if (!content) continue
    toldKeys.add(key)
    sentKeys.add(key)
    const known = contents.get(name)
    if (known) contentTransport(known)!.append(...transportCandidates(contentTransport(content)))
    else contents.set(name, content)
  }
  if (contents.size > 0) void notifyJingle(peerFullJid, session.id, 'transport-info', [...contents.values()])
}

/** Whether these addresses belong to credentials that the peer's description doesn't have yet. */
function belongsToNext(call: Call, ufrag: string | undefined): boolean {
  const { restart, negotiation, media } = call
  return (
    Boolean(ufrag) &&
    ufrag !== negotiation.remoteUfrag &&
    !sdpUfrags(media?.pc.remoteDescription?.sdp).includes(ufrag!) &&
    (restart.turn !== undefined || ufrag === restart.pendingRemoteUfrag)
  )
}

function remoteCandidates(negotiation: Negotiation, content: Element, transport: Element): RTCIceCandidateInit[] {
  const mid = midOfContent(negotiation.mids, content.attrs.name || '0')
  const numbered = /^\d+$/.test(mid) ? Number(mid) : Number(mid === 'video')
  return transportCandidates(transport).map(({ attrs }) => ({
    candidate: candidateLine(attrs),
    sdpMid: mid,
    sdpMLineIndex: numbered,
    ...(transport.attrs.ufrag && { usernameFragment: transport.attrs.ufrag }),
  }))
}

/** The peer's addresses; they wait until the description that they belong to is applied. */
export async function takeRemoteIce(call: Call, jingle: Element): Promise<void> {
  const { negotiation } = call
  if (negotiation.receivedKeys.size === 0) callReport('ok', 'пошли адреса от собеседника')
  addKeys(negotiation.receivedKeys, jingleCandidateKeys(jingle))
  for (const content of jingle.getChildren('content')) {
    const transport = contentTransport(content)
    if (!transport) continue
    const held = belongsToNext(call, transport.attrs.ufrag)
    for (const candidate of remoteCandidates(negotiation, content, transport)) {
      if (call.media && negotiation.remoteSet && !held) await call.media.addIceCandidate(candidate)
      else negotiation.waitingRemote.push(candidate)
    }
  }
}

export async function addWaitingIce(call: Call): Promise<void> {
  const { negotiation } = call
  const waiting = negotiation.waitingRemote
  negotiation.waitingRemote = []
  for (const candidate of waiting) await call.media?.addIceCandidate(candidate)
}
