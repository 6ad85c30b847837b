export type VoiceLinkState = 'connecting' | 'reconnecting' | 'failed'

/** A link between two members whose voices don't pass at the moment. */
export interface VoicePair {
  /** The smaller first, by code units: every member names the pair alike. */
  nicks: readonly [string, string]
  state: VoiceLinkState
}
