import { dropCountedNick } from '@/cabinmedia/voice/currentStay'
import { isHeld, startPeerTimer, terminateAndClose } from '@/cabinmedia/voice/peers'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { callReport } from '@/calls/report/callReport'
import { connectionStats, numberIn, ofType, type Stat } from '@/calls/stats/readStats'
import { log } from '@/core/log/logger'
import { setFields } from '@/core/setFields'

const AWAY_CHECK_MS = 4000
export const LONGEST_AWAY_MS = 60_000
export const AWAY_FLAT_CHECKS = 3

const usedPairs = (stats: readonly Stat[]) =>
  ofType(stats, 'candidate-pair').filter(({ nominated, state }) => nominated === true || state === 'succeeded')

/** Null when nothing carries the figure. */
function total(stats: readonly Stat[], ...names: string[]): number | null {
  const figures = stats.flatMap((stat) => names.flatMap((name) => numberIn(stat, name) ?? []))
  return figures.length > 0 ? figures.reduce((sum, figure) => sum + figure, 0) : null
}

const inboundBytes = (stats: readonly Stat[]): number | null =>
  total(ofType(stats, 'transport'), 'bytesReceived') ?? total(usedPairs(stats), 'bytesReceived')

/** Counts the checks of the connection too: they go on while somebody is merely silent. */
export function inboundActivity(stats: readonly Stat[]): number | null {
  const bytes = inboundBytes(stats)
  const checks = total(usedPairs(stats), 'requestsReceived', 'responsesReceived')
  return bytes === null && checks === null ? null : (bytes ?? 0) + (checks ?? 0)
}

export function awayLivenessStep(
  previous: number | null,
  current: number | null,
  flat: number,
): { flat: number; gone: boolean } {
  if (previous === null || current === null || current > previous) return { flat: 0, gone: false }
  return { flat: flat + 1, gone: flat + 1 >= AWAY_FLAT_CHECKS }
}

/** The room lost him, but not we: he stays until he is back or silent. */
export function beginAway(peer: PeerSession): void {
  callReport('info', `${peer.nick} пропал из комнаты – ждём`)
  peer.away = { since: Date.now(), activity: null, flat: 0 }
  scheduleCheck(peer)
  emitVoice()
}

const scheduleCheck = (peer: PeerSession): void =>
  startPeerTimer(peer, 'away', AWAY_CHECK_MS, () => void checkAway(peer))

async function checkAway(peer: PeerSession): Promise<void> {
  const { away, webrtc } = peer
  if (!away) return
  if (Date.now() - away.since >= LONGEST_AWAY_MS) return giveUp(peer, 'grace')
  const activity = await connectionStats(webrtc.pc).then(inboundActivity, () => null)
  if (!isHeld(peer) || peer.away !== away) return
  const { flat, gone } = awayLivenessStep(away.activity, activity, away.flat)
  if (gone) return giveUp(peer, 'no inbound traffic')
  setFields(away, { flat, activity })
  scheduleCheck(peer)
}

function giveUp(peer: PeerSession, why: string): void {
  const { nick, stay } = peer
  log.info('call', '[room] peer did not return', { nick, why })
  callReport('info', `ушёл ${nick}`)
  dropCountedNick(stay, nick)
  terminateAndClose(peer)
}
