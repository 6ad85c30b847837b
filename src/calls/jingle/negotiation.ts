import type { IceCredentials } from '@/calls/sdp/candidates'

/** What both sides have told each other about their connection. */
export interface Negotiation {
  /** The caller's own offer; empty on the called side. */
  offerSdp: string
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
  /** From names, kinds and numbers of contents to the sections of the description. */
  readonly mids: Map<string, string>
  /** IQs whose refusal isn't yet the end. */
  readonly criticalIqIds: Set<string>
  readonly ownCandidateTypes: Record<string, number>
  readonly sentKeys: Set<string>
  readonly receivedKeys: Set<string>
}

export const newNegotiation = (): Negotiation => ({
  offerSdp: '',
  remoteUfrag: '',
  remoteSet: false,
  localSent: false,
  waitingRemote: [],
  waitingLocal: [],
  mids: new Map(),
  criticalIqIds: new Set(),
  ownCandidateTypes: {},
  sentKeys: new Set(),
  receivedKeys: new Set(),
})

export function addKeys(keys: Set<string>, more: Iterable<string>): void {
  for (const key of more) keys.add(key)
}

/** For the call report. */
export const addressCounters = ({ ownCandidateTypes, sentKeys, receivedKeys }: Negotiation) => ({
  своиАдреса: { ...ownCandidateTypes },
  отправленоАдресов: sentKeys.size,
  принятоАдресов: receivedKeys.size,
})
