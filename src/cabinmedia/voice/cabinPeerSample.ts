import type { NegotiationSnapshot } from '@/calls/ice/negotiationSnapshot'
import type { MediaDiagnosticsSample } from '@/calls/stats/mediaSample'

/** How many tracks live, and how many of them are switched on or silent. */
export interface TrackCounts {
  live: number
  enabled: number
  muted: number
}

/** One connection of a cabin at one moment, for its journal. */
export interface CabinPeerSample {
  /** Stays the same for the life of the connection. */
  identity: object
  nick: string
  kind: 'voice' | 'screen-send' | 'screen-receive' | 'tresic-send' | 'tresic-receive'
  state: string
  failure?: string
  retry?: 'scheduled' | 'limit'
  retryAttempt: number
  signaling: 'authenticated' | 'pending'
  negotiation: NegotiationSnapshot | null
  media: Omit<MediaDiagnosticsSample, 'systemAudio'> | null
  localAudio: TrackCounts
  remoteAudio: TrackCounts
  /** Of a computer's sound: it is the one that is heard. */
  playing?: boolean
}
