import { byId, inMs, kindOf, numberIn, ofType, present, type Stat, textIn } from '@/calls/stats/readStats'
import { candidateAddress, candidatePathText } from '@/calls/stats/statsText'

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

const rounded = (value: number | undefined) => (value === undefined ? undefined : Math.round(value))

const sum = (stats: Stat[], name: string) => stats.reduce((total, stat) => total + (numberIn(stat, name) ?? 0), 0)

function pairEnds(stats: readonly Stat[], pair: Stat) {
  const local = byId(stats, textIn(pair, 'localCandidateId'))
  const remote = byId(stats, textIn(pair, 'remoteCandidateId'))
  return {
    localType: textIn(local, 'candidateType'),
    remoteType: textIn(remote, 'candidateType'),
    localAddr: candidateAddress(local),
    remoteAddr: candidateAddress(remote),
    protocol: textIn(local, 'protocol'),
    networkType: textIn(local, 'networkType'),
  }
}

/** The pair of addresses that the connection uses. */
function selectedPair(stats: readonly Stat[], pairs: Stat[]): Stat | undefined {
  for (const transport of ofType(stats, 'transport')) {
    const named = byId(stats, textIn(transport, 'selectedCandidatePairId'))
    if (named) return named
  }
  return pairs.find(({ nominated, state }) => nominated === true || state === 'succeeded')
}

function pathFields(stats: readonly Stat[]): RtcStatsSummary {
  const pairs = ofType(stats, 'candidate-pair')
  const selected = selectedPair(stats, pairs)
  const [busiest] = pairs
    .filter((pair) => (numberIn(pair, 'bytesReceived') ?? 0) > 0)
    .toSorted((a, b) => numberIn(b, 'bytesReceived')! - numberIn(a, 'bytesReceived')!)
  const other = busiest && busiest !== selected ? pairEnds(stats, busiest) : undefined
  return {
    ...(selected && {
      selectedPairId: textIn(selected, 'id'),
      ...pairEnds(stats, selected),
      rttMs: rounded(inMs(numberIn(selected, 'currentRoundTripTime'))),
      bytesRecv: numberIn(selected, 'bytesReceived'),
      bytesSent: numberIn(selected, 'bytesSent'),
    }),
    ...(pairs.length > 0 && { bytesRecvAll: sum(pairs, 'bytesReceived'), bytesSentAll: sum(pairs, 'bytesSent') }),
    otherRecvPair: other && candidatePathText({ ...other, networkType: undefined }),
  }
}

function streamFields(stat: Stat): RtcStatsSummary {
  const level = numberIn(stat, 'audioLevel')
  switch (`${String(stat.type)} ${kindOf(stat)}`) {
    case 'inbound-rtp audio':
      return {
        audioPacketsRecv: numberIn(stat, 'packetsReceived'),
        audioBytesRecv: numberIn(stat, 'bytesReceived'),
        audioPacketsLost: numberIn(stat, 'packetsLost'),
        ...present({ audioJitterMs: rounded(inMs(numberIn(stat, 'jitter'))) }),
        ...(level !== undefined && { audioLevel: level, remoteAudioLevel: level }),
      }
    case 'outbound-rtp audio':
      return { audioPacketsSent: numberIn(stat, 'packetsSent'), audioBytesSent: numberIn(stat, 'bytesSent') }
    case 'inbound-rtp video':
      return {
        videoBytesRecv: numberIn(stat, 'bytesReceived'),
        videoFramesRecv: numberIn(stat, 'framesDecoded'),
        videoWidth: numberIn(stat, 'frameWidth'),
        videoHeight: numberIn(stat, 'frameHeight'),
      }
    default:
      return {}
  }
}

/** Of several streams of a kind the last one counts. */
export function summarizeRtcStats(stats: readonly Stat[]): RtcStatsSummary {
  const summary: RtcStatsSummary = pathFields(stats)
  for (const stat of stats) Object.assign(summary, streamFields(stat))
  const microphone = ofType(stats, 'media-source').find(
    (stat) => kindOf(stat) === 'audio' && numberIn(stat, 'audioLevel') !== undefined,
  )
  summary.localAudioLevel = numberIn(microphone, 'audioLevel')
  summary.audioLevel ??= summary.localAudioLevel
  return present(summary)
}

/** Nothing to speak of came between the two: neither a voice nor a picture. */
export const inboundMediaStalled = (before: RtcStatsSummary, now: RtcStatsSummary): boolean =>
  (now.audioPacketsRecv ?? 0) - (before.audioPacketsRecv ?? 0) < 5 &&
  (now.videoBytesRecv ?? 0) - (before.videoBytesRecv ?? 0) < 200
