import { numberIn, present, type Stat, textIn } from '@/calls/stats/readStats'
import type { RtcStatsSummary } from '@/calls/stats/statsSummary'

/* A connection in words, for the call report. */

const TYPE_LABELS: Record<string, string> = { relay: 'реле', srflx: 'внешний', prflx: 'внешний', host: 'своя сеть' }

export const candidateTypeLabel = (type: string | undefined): string => (type ? (TYPE_LABELS[type] ?? type) : '?')

export function candidateAddress(candidate: Stat | undefined): string | undefined {
  const address = textIn(candidate, 'address') ?? textIn(candidate, 'ip')
  const port = numberIn(candidate, 'port')
  return address && port !== undefined ? `${address}:${port}` : address
}

type CandidatePath = Pick<
  RtcStatsSummary,
  'localType' | 'remoteType' | 'localAddr' | 'remoteAddr' | 'protocol' | 'networkType'
>

export function candidatePathText(path: CandidatePath): string {
  const end = (type: string | undefined, address: string | undefined) =>
    candidateTypeLabel(type) + (address ? ` ${address}` : '')
  const ends = `${end(path.localType, path.localAddr)} ↔ ${end(path.remoteType, path.remoteAddr)}`
  return ends + (path.protocol ? ` по ${path.protocol}` : '') + (path.networkType ? ` (${path.networkType})` : '')
}

/** Changes when the media take another path. */
export function selectedPairKey(summary: RtcStatsSummary): string {
  const { localType = '?', localAddr = '?', remoteType = '?', remoteAddr = '?', protocol = '?' } = summary
  return `${localType} ${localAddr}|${remoteType} ${remoteAddr}|${protocol}`
}

export function statsByteText(count: number): string {
  if (count < 1024) return `${Math.max(0, Math.round(count))} Б`
  return count < 1024 ** 2 ? `${(count / 1024).toFixed(0)} КБ` : `${(count / 1024 ** 2).toFixed(1)} МБ`
}

const bytes = (count: number | undefined) => (count === undefined ? undefined : statsByteText(count))
const ms = (value: number | undefined) => (value === undefined ? undefined : `${value}мс`)

export function rtcStatsReport(summary: RtcStatsSummary): Record<string, string | number | undefined> {
  const { localType, remoteType, bytesRecv, bytesRecvAll, audioLevel, videoBytesRecv, videoWidth } = summary
  const size = videoWidth ? `, ${videoWidth}x${summary.videoHeight}` : ''
  return present({
    путь: localType || remoteType ? candidatePathText(summary) : undefined,
    задержка: ms(summary.rttMs),
    принято: bytes(bytesRecv),
    отдано: bytes(summary.bytesSent),
    принятоПоВсемПарам: bytesRecvAll === bytesRecv ? undefined : bytes(bytesRecvAll),
    большеВсегоПришлоПо: summary.otherRecvPair,
    пакетовЗвукаПринято: summary.audioPacketsRecv ?? 0,
    пакетовЗвукаОтдано: summary.audioPacketsSent,
    потеряноПакетов: summary.audioPacketsLost,
    дрожание: ms(summary.audioJitterMs),
    уровеньЗвука: audioLevel?.toFixed(3),
    видео: videoBytesRecv === undefined ? undefined : statsByteText(videoBytesRecv) + size,
  })
}
