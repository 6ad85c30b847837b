import { wholeUpTo } from '@/calls/ice/checkedValues'
import { iceServerUrls } from '@/calls/ice/iceServers'
import { classifyIceUrl } from '@/calls/ice/iceUrl'
import { recordOf } from '@/core/json'

/** Nothing here grows with what a connection or a stored report holds. */
const LIMIT = 512
const LONGEST_SDP = 1_048_576

/** Different addresses of one side, by their kind. */
export interface CandidateCounts {
  host: number
  reflexive: number
  relay: number
  other: number
  /** There were more. */
  truncated: boolean
}

/** Configured relays, by the way to them. */
export interface RelayCounts {
  udp: number
  tcp: number
  tls: number
}

const KINDS: Record<string, keyof Omit<CandidateCounts, 'truncated'>> = {
  host: 'host',
  srflx: 'reflexive',
  prflx: 'reflexive',
  relay: 'relay',
}

/** Null for what is no description. */
export function countSdpCandidates(sdp: unknown): CandidateCounts | null {
  if (typeof sdp !== 'string' || sdp.length > LONGEST_SDP) return null
  const counts: CandidateCounts = { host: 0, reflexive: 0, relay: 0, other: 0, truncated: false }
  const seen = new Set<string>()
  for (const raw of sdp.split('\n')) {
    if (!raw.startsWith('a=candidate:')) continue
    const line = raw.trim().replaceAll(/\s+/g, ' ')
    if (seen.has(line)) continue
    if (seen.size === LIMIT) return { ...counts, truncated: true }
    seen.add(line)
    const words = line.split(' ')
    counts[(words[6] === 'typ' && KINDS[words[7] ?? '']) || 'other']++
  }
  return counts
}

const fits = (...values: unknown[]): boolean =>
  values.every((value) => wholeUpTo(LIMIT, value)) &&
  wholeUpTo(
    LIMIT,
    (values as number[]).reduce((sum, value) => sum + value, 0),
  )

export function sanitizeCandidateCounts(value: unknown): CandidateCounts | null {
  const { host, reflexive, relay, other, truncated } = recordOf(value)
  if (!fits(host, reflexive, relay, other) || typeof truncated !== 'boolean') return null
  return { host, reflexive, relay, other, truncated } as CandidateCounts
}

export function sanitizeRelayCounts(value: unknown): RelayCounts | null {
  const { udp, tcp, tls } = recordOf(value)
  return fits(udp, tcp, tls) ? ({ udp, tcp, tls } as RelayCounts) : null
}

export function relayTransportCounts(servers: readonly RTCIceServer[]): RelayCounts {
  const urls = servers
    .slice(0, LIMIT)
    .flatMap((server) => iceServerUrls(server).slice(0, LIMIT))
    .slice(0, LIMIT)
  const counts: RelayCounts = { udp: 0, tcp: 0, tls: 0 }
  for (const url of new Set(urls)) {
    const found = classifyIceUrl(url)
    if (found?.server === 'turn' && found.transport !== 'unknown') counts[found.transport]++
  }
  return counts
}
