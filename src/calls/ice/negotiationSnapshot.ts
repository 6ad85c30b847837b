import {
  type CandidateCounts,
  countSdpCandidates,
  type RelayCounts,
  relayTransportCounts,
  sanitizeCandidateCounts,
  sanitizeRelayCounts,
} from '@/calls/ice/candidateCounts'
import { type CandidateIssue, summarizeCandidateIssues } from '@/calls/ice/candidateIssues'
import { iceServerUrls } from '@/calls/ice/iceServers'
import { recordOf } from '@/core/json'

/** How far two sides got with their connection, without any address or key. */
export interface NegotiationSnapshot {
  /** Who offered the link: "outgoing" when we did. */
  direction: 'incoming' | 'outgoing'
  /** The peer has taken our last signal. */
  localSignalAcknowledged: boolean
  signalingState?: RTCSignalingState
  gatheringState?: RTCIceGatheringState
  localDescriptionType?: RTCSdpType
  remoteDescriptionType?: RTCSdpType
  relayConfigured?: boolean
  relayTransportCounts?: RelayCounts
  iceCandidateIssues?: CandidateIssue[]
  localCandidates?: CandidateCounts
  remoteCandidates?: CandidateCounts
}

const oneOf =
  <T>(...values: T[]) =>
  (value: unknown): T | null =>
    values.includes(value as T) ? (value as T) : null

const descriptionType = oneOf<RTCSdpType>('offer', 'answer', 'pranswer', 'rollback')
const flag = oneOf(true, false)

/** What may be missing, with its check: null for a value that is not to be kept. */
const OPTIONAL = {
  signalingState: oneOf<RTCSignalingState>(
    'stable',
    'have-local-offer',
    'have-remote-offer',
    'have-local-pranswer',
    'have-remote-pranswer',
    'closed',
  ),
  gatheringState: oneOf<RTCIceGatheringState>('new', 'gathering', 'complete'),
  localDescriptionType: descriptionType,
  remoteDescriptionType: descriptionType,
  relayConfigured: flag,
  relayTransportCounts: sanitizeRelayCounts,
  iceCandidateIssues: summarizeCandidateIssues,
  localCandidates: sanitizeCandidateCounts,
  remoteCandidates: sanitizeCandidateCounts,
}

/** Passes a snapshot that was stored or sent, field by field; null for what is none. */
export function sanitizeNegotiation(value: unknown): NegotiationSnapshot | null {
  const raw = recordOf(value)
  const { direction, localSignalAcknowledged } = raw
  if ((direction !== 'incoming' && direction !== 'outgoing') || typeof localSignalAcknowledged !== 'boolean')
    return null
  const kept = Object.entries(OPTIONAL)
    .map(([name, check]) => [name, check(raw[name])] as const)
    .filter(([, field]) => field !== null)
  return { direction, localSignalAcknowledged, ...Object.fromEntries(kept) }
}

function relaysOf(
  connection: RTCPeerConnection,
): Pick<NegotiationSnapshot, 'relayConfigured' | 'relayTransportCounts'> {
  try {
    const servers = connection.getConfiguration().iceServers ?? []
    const relayConfigured = servers.flatMap(iceServerUrls).some((url) => /^turns?:/i.test(url))
    return { relayConfigured, relayTransportCounts: relayTransportCounts(servers) }
  } catch {
    return {} // a browser that keeps it to itself
  }
}

export const negotiationSnapshot = (
  connection: RTCPeerConnection,
  direction: NegotiationSnapshot['direction'],
  localSignalAcknowledged: boolean,
  iceCandidateIssues?: readonly CandidateIssue[] | null,
): NegotiationSnapshot | null =>
  sanitizeNegotiation({
    direction,
    localSignalAcknowledged,
    signalingState: connection.signalingState,
    gatheringState: connection.iceGatheringState,
    localDescriptionType: connection.localDescription?.type,
    remoteDescriptionType: connection.remoteDescription?.type,
    ...relaysOf(connection),
    iceCandidateIssues,
    localCandidates: countSdpCandidates(connection.localDescription?.sdp),
    remoteCandidates: countSdpCandidates(connection.remoteDescription?.sdp),
  })
