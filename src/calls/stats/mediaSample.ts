/** Sums over all streams of one kind and direction. */
export interface MediaCounters {
  bytes?: number
  packets?: number
  lost?: number
  jitterMs?: number
  bufferMs?: number
  freezes?: number
  freezeSeconds?: number
  totalSamples?: number
  concealedSamples?: number
  concealmentEvents?: number
  insertedSamples?: number
  removedSamples?: number
  frames?: number
  fps?: number
  width?: number
  height?: number
}

export interface MediaDiagnosticsSample {
  sampledAt: number
  connection: RTCPeerConnectionState
  ice: RTCIceConnectionState
  signaling: 'authenticated-omemo'
  audioSent: MediaCounters
  audioReceived: MediaCounters
  videoSent: MediaCounters
  videoReceived: MediaCounters
  rttMs?: number
  route?: 'relay' | 'direct'
  dtls?: string
  dtlsCipher?: string
  srtpCipher?: string
  /** Counts the connections of this run: only samples with the same number may be compared. */
  sampledFor: number
  /** The own microphone is heard. */
  microphone?: boolean
  /** The shown screen's sound is heard. */
  systemAudio?: boolean
}
