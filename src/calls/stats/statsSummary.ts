/** A connection at one moment. What the browser doesn't tell is absent. */
export interface RtcStatsSummary {
  selectedPairId?: string
  localType?: string
  remoteType?: string
  localAddr?: string
  remoteAddr?: string
  protocol?: string
  networkType?: string
  rttMs?: number
  /** Of the selected pair of addresses. */
  bytesRecv?: number
  bytesSent?: number
  /** Over all pairs. */
  bytesRecvAll?: number
  bytesSentAll?: number
  /** The pair that brought the most, when it isn't the selected one. */
  otherRecvPair?: string
  audioPacketsRecv?: number
  audioBytesRecv?: number
  audioPacketsLost?: number
  audioJitterMs?: number
  /** The peer's, else the own microphone's; 0 to 1 as the two below. */
  audioLevel?: number
  remoteAudioLevel?: number
  localAudioLevel?: number
  audioPacketsSent?: number
  audioBytesSent?: number
  videoBytesRecv?: number
  videoFramesRecv?: number
  videoWidth?: number
  videoHeight?: number
}
