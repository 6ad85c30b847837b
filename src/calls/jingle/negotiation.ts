import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { type IceCredentials, sdpCandidateKeys } from '@/calls/sdp/candidates'
import { sdpIceCredentials } from '@/calls/sdp/readSdp'

/** What both sides have told each other about their connection. */
export interface Negotiation {
  /** The caller's own offer; empty on the called side. */
  offerSdp: string
  offering?: Promise<PeerMediaSession>
  /** The called side's answer to it. */
  answering?: Promise<void>
  /** Our credentials in force. */
  own?: IceCredentials
  /** The peer's, by their first half. */
  remoteUfrag: string
  /** The peer's description is applied: its addresses can be added. */
  remoteSet: boolean
  /** Our description has left: addresses may follow it. */
  localSent: boolean
  waitingRemote: RTCIceCandidateInit[]
  waitingLocal: RTCIceCandidate[]
  flushesSoon: boolean
  /** From names, kinds and numbers of contents to the sections of the description. */
  readonly mids: Map<string, string>
  readonly sentIqIds: Set<string>
  /** IQs whose refusal isn't yet the end. */
  readonly criticalIqIds: Set<string>
  readonly ownCandidateTypes: Record<string, number>
  /** Over the whole call, for the report. */
  readonly sentKeys: Set<string>
  /** Told with the credentials in force: nobody needs to hear them again. */
  toldKeys: Set<string>
  readonly receivedKeys: Set<string>
}

export const newNegotiation = (): Negotiation => ({
  offerSdp: '',
  remoteUfrag: '',
  remoteSet: false,
  localSent: false,
  waitingRemote: [],
  waitingLocal: [],
  flushesSoon: false,
  mids: new Map(),
  sentIqIds: new Set(),
  criticalIqIds: new Set(),
  ownCandidateTypes: {},
  sentKeys: new Set(),
  toldKeys: new Set(),
  receivedKeys: new Set(),
})

export function addKeys(keys: Set<string>, more: Iterable<string>): void {
  for (const key of more) keys.add(key)
}

/** Our new description: its addresses travel with it. */
export function noteOwnTransport(negotiation: Negotiation, sdp: string): void {
  const keys = sdpCandidateKeys(sdp)
  negotiation.own = sdpIceCredentials(sdp)
  negotiation.toldKeys = new Set(keys)
  addKeys(negotiation.sentKeys, keys)
}

/** For the call report. */
export const addressCounters = ({ ownCandidateTypes, sentKeys, receivedKeys }: Negotiation) => ({
  своиАдреса: { ...ownCandidateTypes },
  отправленоАдресов: sentKeys.size,
  принятоАдресов: receivedKeys.size,
})
