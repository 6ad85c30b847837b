import {
  byId,
  connectionStats,
  inMs,
  kindOf,
  numberIn,
  ofType,
  present,
  type Stat,
  textIn,
} from '@/calls/stats/readStats'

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

/** What the browser calls a number that is summed over all streams. */
const SENT: Partial<Record<keyof MediaCounters, string>> = {
  bytes: 'bytesSent',
  packets: 'packetsSent',
  frames: 'framesEncoded',
  fps: 'framesPerSecond',
}
const RECEIVED: typeof SENT = {
  bytes: 'bytesReceived',
  packets: 'packetsReceived',
  frames: 'framesDecoded',
  fps: 'framesPerSecond',
  lost: 'packetsLost',
  freezes: 'freezeCount',
  freezeSeconds: 'totalFreezesDuration',
}
const HEARD: typeof SENT = {
  ...RECEIVED,
  totalSamples: 'totalSamplesReceived',
  concealedSamples: 'concealedSamples',
  concealmentEvents: 'concealmentEvents',
  insertedSamples: 'insertedSamplesForDeceleration',
  removedSamples: 'removedSamplesForAcceleration',
}

function addStream(counters: MediaCounters, stat: Stat, names: typeof SENT): void {
  const add = (key: keyof MediaCounters, value: number | undefined) => {
    if (value !== undefined) counters[key] = (counters[key] ?? 0) + value
  }
  for (const [key, name] of Object.entries(names)) add(key as keyof MediaCounters, numberIn(stat, name))
  for (const [key, name] of [
    ['width', 'frameWidth'],
    ['height', 'frameHeight'],
  ] as const) {
    const value = numberIn(stat, name)
    if (value !== undefined) counters[key] = Math.max(counters[key] ?? 0, value)
  }
  if (names === SENT) return
  add('jitterMs', inMs(numberIn(stat, 'jitter')))
  const delay = inMs(numberIn(stat, 'jitterBufferDelay'))
  const emitted = numberIn(stat, 'jitterBufferEmittedCount')
  if (delay !== undefined && emitted) counters.bufferMs = delay / emitted
}

function routeOf(stats: readonly Stat[], pair: Stat): MediaDiagnosticsSample['route'] {
  const types = ['localCandidateId', 'remoteCandidateId'].map((end) =>
    textIn(byId(stats, textIn(pair, end)), 'candidateType'),
  )
  if (types.includes('relay')) return 'relay'
  return types.every(Boolean) ? 'direct' : undefined
}

export function mediaDiagnosticsSample(
  stats: readonly Stat[],
  connection: RTCPeerConnectionState,
  ice: RTCIceConnectionState,
): Omit<MediaDiagnosticsSample, 'sampledFor'> {
  const transports = ofType(stats, 'transport')
  const transport = transports.find((stat) => textIn(stat, 'selectedCandidatePairId')) ?? transports[0]
  const pair =
    byId(stats, textIn(transport, 'selectedCandidatePairId')) ??
    ofType(stats, 'candidate-pair').find(({ nominated, state }) => nominated === true && state === 'succeeded')
  const counters = { audioSent: {}, audioReceived: {}, videoSent: {}, videoReceived: {} }
  for (const stat of stats) {
    const kind = kindOf(stat)
    if (kind !== 'audio' && kind !== 'video') continue
    if (stat.type === 'outbound-rtp') addStream(counters[`${kind}Sent`], stat, SENT)
    if (stat.type === 'inbound-rtp') addStream(counters[`${kind}Received`], stat, kind === 'audio' ? HEARD : RECEIVED)
  }
  return present({
    sampledAt: Date.now(),
    connection,
    ice,
    signaling: 'authenticated-omemo' as const,
    ...counters,
    rttMs: inMs(numberIn(pair, 'currentRoundTripTime')),
    route: pair && routeOf(stats, pair),
    dtls: textIn(transport, 'dtlsState'),
    dtlsCipher: textIn(transport, 'dtlsCipher'),
    srtpCipher: textIn(transport, 'srtpCipher'),
  })
}

const STATS_LIMIT_MS = 2000
const numbers = new WeakMap<RTCPeerConnection, number>()
let sampledConnections = 0

/** Null when the connection is closed or doesn't answer in time. */
export async function sampleRtcDiagnostics(connection: RTCPeerConnection): Promise<MediaDiagnosticsSample | null> {
  let limit: ReturnType<typeof setTimeout> | undefined
  const late = new Promise<null>((resolve) => (limit = setTimeout(resolve, STATS_LIMIT_MS, null)))
  try {
    const stats = await Promise.race([connectionStats(connection), late])
    if (!stats || connection.connectionState === 'closed') return null
    const sampledFor = numbers.get(connection) ?? ++sampledConnections
    numbers.set(connection, sampledFor)
    const { connectionState, iceConnectionState } = connection
    return { ...mediaDiagnosticsSample(stats, connectionState, iceConnectionState), sampledFor }
  } catch {
    return null
  } finally {
    clearTimeout(limit)
  }
}

/** Per second; undefined when a counter is missing or began anew. Only between samples of the same connection. */
export const counterRate = (
  current: number | undefined,
  previous: number | undefined,
  elapsedMs: number,
): number | undefined =>
  current === undefined || previous === undefined || !(elapsedMs > 0) || current < previous
    ? undefined
    : ((current - previous) * 1000) / elapsedMs
