import { addressCounters } from '@/calls/jingle/negotiation'
import { type Call, untilOver } from '@/calls/lifecycle/call'
import { callReport } from '@/calls/report/callReport'
import { inboundMediaStalled, type RtcStatsSummary } from '@/calls/stats/statsSummary'
import { candidatePathText, rtcStatsReport, selectedPairKey, statsByteText } from '@/calls/stats/statsText'

const TICK_MS = 5000
const SILENT_TICKS = 3

/** One line about the connection at this moment. */
export async function reportStats(call: Call, label: string): Promise<void> {
  const stats = await call.media?.sampleStats()
  if (stats) callReport('info', `статистика ${label}:`, rtcStatsReport(stats))
}

const hasPath = ({ localType, remoteType }: RtcStatsSummary) => Boolean(localType ?? remoteType)

function reportPath(stats: RtcStatsSummary): void {
  const relayed = stats.localType === 'relay' || stats.remoteType === 'relay'
  const way = relayed ? 'через TURN, работает и на мобильном интернете' : 'напрямую'
  callReport(relayed ? 'ok' : 'info', `путь звука: ${candidatePathText(stats)} – ${way}`)
}

const gained = (now: number | undefined, before: number | undefined) => Math.max(0, (now ?? 0) - (before ?? 0))

function reportFlow(before: RtcStatsSummary, now: RtcStatsSummary): void {
  const received = gained(now.bytesRecvAll ?? now.bytesRecv, before.bytesRecvAll ?? before.bytesRecv)
  const sent = gained(now.bytesSentAll ?? now.bytesSent, before.bytesSentAll ?? before.bytesSent)
  const packets = gained(now.audioPacketsRecv, before.audioPacketsRecv)
  const lost = gained(now.audioPacketsLost, before.audioPacketsLost)
  const loss = packets + lost > 0 ? Math.round((lost / (packets + lost)) * 100) : 0
  const { rttMs } = now
  const parts = [`приём +${statsByteText(received)}`, `отдача +${statsByteText(sent)}`, `пакетов звука +${packets}`]
  if (rttMs !== undefined) parts.push(`задержка ${rttMs}мс`)
  if (loss > 0) parts.push(`потери ${loss}%`)
  callReport(loss >= 5 || (rttMs ?? 0) >= 400 ? 'warn' : 'info', `связь: ${parts.join(', ')}`)
}

/** Writes every few seconds how the connection fares, and when the peer falls silent. */
export function startStatsHeartbeat(call: Call): void {
  let last: RtcStatsSummary | undefined
  let lastPath = ''
  let silent = 0

  const notePath = (stats: RtcStatsSummary) => {
    if (!hasPath(stats)) return
    const path = selectedPairKey(stats)
    if (lastPath && path !== lastPath) callReport('warn', `путь звука сменился: ${candidatePathText(stats)}`)
    lastPath = path
  }
  const noteSilence = (before: RtcStatsSummary, now: RtcStatsSummary) => {
    const details = () => ({ ...rtcStatsReport(now), ...addressCounters(call.negotiation) })
    if (inboundMediaStalled(before, now)) {
      silent++
      if (silent === SILENT_TICKS)
        callReport('error', 'звук от собеседника не идёт 15 секунд (связь есть, а пакетов звука нет)', details())
      return
    }
    if (silent >= SILENT_TICKS) callReport('ok', 'звук от собеседника пошёл', rtcStatsReport(now))
    silent = 0
  }
  const tick = async () => {
    const now = await call.media?.sampleStats()
    if (!now) return
    const before = last
    last = now
    notePath(now)
    if (!before) {
      callReport('info', 'адреса через 5 секунд после соединения', addressCounters(call.negotiation))
      return
    }
    noteSilence(before, now)
    reportFlow(before, now)
  }
  void call.media?.sampleStats().then((stats) => {
    if (!stats || !hasPath(stats)) return
    lastPath = selectedPairKey(stats)
    reportPath(stats)
  })
  const timer = setInterval(() => void tick(), TICK_MS)
  untilOver(call, () => clearInterval(timer))
}
