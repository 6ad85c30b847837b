import { dropCountedNick, occupantJid } from '@/cabinmedia/voice/currentStay'
import { failPeer } from '@/cabinmedia/voice/failures'
import { tryIceRestart } from '@/cabinmedia/voice/iceRestart'
import {
  clearRecoveryTimers,
  isConnected,
  isHeld,
  startPeerTimer,
  stopPeerTimer,
  terminateAndClose,
} from '@/cabinmedia/voice/peers'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import { peerPresenceAction, peerRecoveryPlan, recoveryLead } from '@/cabinmedia/voice/recoveryRules'
import { deferRecovery, renegotiatePeer } from '@/cabinmedia/voice/renegotiate'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { callReport } from '@/calls/report/callReport'
import { candidateTypeLabel } from '@/calls/stats/statsText'
import { log } from '@/core/log/logger'
import { setFields } from '@/core/setFields'

/*
 * How the connection to a member is mended. Of each pair one side leads (`recoveryLead`): two repairs at once would undo
 * each other.
 *
 * | What fails                               | Who notices                   | What is tried, and how often                               |
 * | ---------------------------------------- | ----------------------------- | ---------------------------------------------------------- |
 * | he doesn't answer the first call         | `failures.ts`, after 20 s     | a call after 1.5 s and 4 s, then each minute, and seldomer |
 * | he answered, and nothing flows           | `failures.ts`, after 20 s     | a new session, by the leading side first                   |
 * | the connection breaks for 4 s            | the browser, on both sides    | new addresses (`iceRestart.ts`), then a new session; the   |
 * |                                          |                               | other side waits 12 s for that. Thrice without success     |
 * | he doesn't answer to the new addresses   | `iceRestart.ts`, after 5 s    | nothing until the room shows him, for a minute at most     |
 * | our connection to the server             | `connectionLoss.ts`           | all of this once it is back, led by us; it doesn't count   |
 * | his connection to the server             | the room, which misses him    | nothing while his voice comes, for a minute (`away.ts`)    |
 * | all that was in vain                     | whoever sees him in the room  | he is called anew (`onPeerReturn` closes the old session)  |
 */

const DISCONNECT_GRACE_MS = 4000
/** How long the side that waits for the other's repair does so. */
const RECOVERY_WAIT_MS = 12_000
const RESTART_SETTLE_MS = 10_000
const MAX_PEER_RECOVERIES = 3
/** A silent member may be on a server connection that comes back. */
const SILENT_MEMBER_MS = 60_000

/** After that time without a connection the session begins anew. */
const renegotiateAfter = (peer: PeerSession, ms: number): void =>
  startPeerTimer(peer, 'recover', ms, () => {
    peer.awaitingReturn = false
    if (!isConnected(peer)) renegotiatePeer(peer)
  })

/** Mends a session that broke. `lead`: whoever was away himself doesn't wait for the others. */
export function recoverPeer(peer: PeerSession, why: string, lead?: boolean): void {
  const { stay, nick } = peer
  if (!isHeld(peer)) return
  peer.brokenAt ||= Date.now()
  if (stay.offline) {
    peer.needsRecovery = true
    return
  }
  if (peer.recovering) return
  peer.needsRecovery = false
  if (peer.recoveries >= MAX_PEER_RECOVERIES) {
    dropCountedNick(stay, nick)
    return failPeer(peer, 'Связь с участником потеряна')
  }
  clearRecoveryTimers(peer)
  peer.recoveries++
  setFields(peer, { recovering: true, state: 'connecting', awaitingReturn: false })
  const leads = lead ?? recoveryLead(occupantJid(stay, stay.myNick), peer.occupantJid)
  const plan = peerRecoveryPlan(leads, peer.remoteSet && peer.everConnected)
  log.warn('call', '[room] peer recovery', { nick, why, plan, attempt: peer.recoveries })
  callReport('warn', `${nick}: ${why} – восстанавливаем`)
  emitVoice()
  if (plan === 'wait') renegotiateAfter(peer, RECOVERY_WAIT_MS)
  else if (plan === 'renegotiate') renegotiatePeer(peer)
  else void restart(peer)
}

async function restart(peer: PeerSession): Promise<void> {
  const result = await tryIceRestart(peer)
  if (!isHeld(peer)) return
  if (result === 'defer') deferRecovery(peer)
  else if (result === 'await') awaitPeerReturn(peer)
  else if (result === 'renegotiate') renegotiatePeer(peer)
  else if (!isConnected(peer)) renegotiateAfter(peer, RESTART_SETTLE_MS)
}

function awaitPeerReturn(peer: PeerSession): void {
  log.info('call', '[room] peer silent – waiting for it to return', { nick: peer.nick })
  callReport('info', `${peer.nick}: молчит – ждём, когда вернётся`)
  peer.awaitingReturn = true
  renegotiateAfter(peer, SILENT_MEMBER_MS)
}

/** A member who was silent or never answered has shown himself. */
export function onPeerReturn(peer: PeerSession): void {
  const { nick, state } = peer
  const action = peerPresenceAction(peer, Date.now())
  if (action === 'follow') {
    peer.awaitingReturn = false
    callReport('info', `${nick} вернулся – ждём его починки`)
    renegotiateAfter(peer, RECOVERY_WAIT_MS)
  } else if (action === 'reconnect') {
    log.info('call', '[room] peer back – new session', { nick, state })
    callReport('info', `${nick} вернулся – новая сессия`)
    terminateAndClose(peer)
  }
}

/** In words, between which kinds of addresses the voice goes. */
async function routeText({ webrtc }: PeerSession): Promise<{ text: string; relayed: boolean } | null> {
  const { localType, remoteType, rttMs } = (await webrtc.sampleStats()) ?? {}
  if (!localType && !remoteType) return null
  const ends = `${candidateTypeLabel(localType)} ↔ ${candidateTypeLabel(remoteType)}`
  const text = rttMs === undefined ? ends : `${ends}, задержка ${rttMs}мс`
  return { text, relayed: [localType, remoteType].includes('relay') }
}

function onConnected(peer: PeerSession): void {
  const { stay, nick, occupantJid: jid } = peer
  stay.initialRetries.delete(jid)
  if (peer.recovering) callReport('ok', `${nick}: связь восстановлена`)
  clearRecoveryTimers(peer)
  setFields(peer, {
    state: 'active',
    everConnected: true,
    error: undefined,
    failureOrigin: undefined,
    initialRetry: undefined,
    recovering: false,
    recoveries: 0,
    needsRecovery: false,
    brokenAt: 0,
    awaitingReturn: false,
  } satisfies Partial<PeerSession>)
  stopPeerTimer(peer, 'connect')
  callReport('ok', `на линии ${nick}`)
  void routeText(peer).then((route) => {
    if (!route || !isHeld(peer)) return
    const way = route.relayed ? 'через TURN' : 'напрямую'
    callReport(route.relayed ? 'ok' : 'info', `${nick}: звук идёт ${route.text} (${way})`)
  })
  emitVoice()
}

async function onFailed(peer: PeerSession): Promise<void> {
  const route = await routeText(peer)
  if (!isHeld(peer) || isConnected(peer)) return
  if (route) callReport('info', `${peer.nick}: статистика перед разрывом ${route.text}`)
  if (peer.away) terminateAndClose(peer)
  else if (peer.everConnected) recoverPeer(peer, 'ICE упал')
  else if (!peer.recovering) recoverPeer(peer, 'ICE не соединился')
}

function onDisconnected(peer: PeerSession): void {
  if (!peer.everConnected || peer.recovering || peer.timers.disconnect !== undefined) return
  startPeerTimer(peer, 'disconnect', DISCONNECT_GRACE_MS, () => {
    if (!['disconnected', 'failed'].includes(peer.webrtc.pc.connectionState)) return
    if (peer.away) terminateAndClose(peer)
    else recoverPeer(peer, 'ICE пропал')
  })
  emitVoice()
}

export function onConnectionState(peer: PeerSession, state: RTCPeerConnectionState): void {
  log.info('call', '[room] pc state', { nick: peer.nick, st: state })
  if (!isHeld(peer)) return
  if (state === 'connected') onConnected(peer)
  else if (state === 'failed') void onFailed(peer)
  else if (state === 'disconnected') onDisconnected(peer)
}
