import { dropCountedNick, occupantJid } from '@/cabinmedia/voice/currentStay'
import { PEER_CONNECT_TIMEOUT_TEXT, signalingFailureCode } from '@/cabinmedia/voice/failureCodes'
import {
  clearRecoveryTimers,
  isConnected,
  isCurrentPeer,
  isHeld,
  startPeerTimer,
  stopPeerTimer,
} from '@/cabinmedia/voice/peers'
import type { FailureOrigin, PeerSession } from '@/cabinmedia/voice/peerSession'
import { recoveryLead } from '@/cabinmedia/voice/recoveryRules'
import { renegotiatePeer } from '@/cabinmedia/voice/renegotiate'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { callReport } from '@/calls/report/callReport'
import { log } from '@/core/log/logger'
import { setFields } from '@/core/setFields'
import { captureSession } from '@/xmpp/client/captureSession'

/** For the signalling, and once more for the media. */
const PEER_CONNECT_DEADLINE_MS = 20_000
const INITIAL_RETRY_DELAYS_MS = [1500, 4000]
/** A line that was too slow for those gets better: he is called on, and more seldom once that has taken ten minutes. */
const laterRetryMs = (used: number): number => (used < 12 ? 60_000 : 600_000)
/** Whoever leads the repairs of a pair begins anew first; the other one only when that doesn't come. */
const BEGIN_ANEW_MS = { lead: 4000, other: 16_000 }

export function armPeerConnectTimer(peer: PeerSession, media = false): void {
  if (!isCurrentPeer(peer) || peer.state === 'failed' || peer.everConnected) return
  if (media && peer.mediaConnectStarted) return
  peer.mediaConnectStarted = media
  startPeerTimer(peer, 'connect', PEER_CONNECT_DEADLINE_MS, () => {
    if (!isCurrentPeer(peer) || peer.state !== 'connecting' || peer.everConnected) return
    // Heard of, but not answered: the next offer may reach a program that has woken up.
    const retryable = peer.jingleReady && !peer.remoteSet
    const origin = peer.mediaConnectStarted ? undefined : 'initial-deadline'
    failPeer(peer, PEER_CONNECT_TIMEOUT_TEXT, { retryable, origin })
    if (peer.remoteSet) beginAnewLater(peer)
  })
}

function beginAnewMs({ stay, occupantJid: theirs }: PeerSession): number {
  return BEGIN_ANEW_MS[recoveryLead(occupantJid(stay, stay.myNick), theirs) ? 'lead' : 'other']
}

/** Both sides agreed, and still nothing flows: browsers don't always tell that a connection never came about. */
const beginAnewLater = (peer: PeerSession): void =>
  startPeerTimer(peer, 'recover', beginAnewMs(peer), () => {
    if (!isConnected(peer)) renegotiatePeer(peer)
  })

interface Failure {
  /** Worth another try by itself. */
  retryable?: boolean
  origin?: FailureOrigin
}

/** The session stays, as one that failed, until somebody mends or replaces it. */
export function failPeer(peer: PeerSession, error: string, { retryable = false, origin }: Failure = {}): void {
  const { nick, stay } = peer
  if (!isCurrentPeer(peer)) return
  if (retryable && (peer.everConnected || isConnected(peer) || peer.initialRetry === 'scheduled')) return
  log.warn('call', '[room] peer failed', { nick, error })
  callReport('error', `${nick}: ${error}`)
  setFields(peer, {
    state: 'failed',
    error,
    failureOrigin: origin,
    recovering: false,
    initialRetry: undefined,
    awaitingReturn: false,
    needsRecovery: stay.offline,
  })
  clearRecoveryTimers(peer)
  stopPeerTimer(peer, 'connect')
  emitVoice()
  if (retryable) scheduleInitialRetry(peer)
}

const UNREACHED = ['SIGNALING_TIMEOUT', 'SIGNALING_RECIPIENT_UNAVAILABLE', 'SIGNALING_SERVICE_UNAVAILABLE']

function scheduleInitialRetry(peer: PeerSession): void {
  const { stay, nick, occupantJid } = peer
  const { sameConnection } = captureSession()
  const mayRetry = () =>
    isCurrentPeer(peer) && !peer.everConnected && !stay.offline && !stay.joining && stay.readyNicks.has(nick)
  if (!mayRetry()) return
  const used = stay.initialRetries.get(occupantJid) ?? 0
  const soon = INITIAL_RETRY_DELAYS_MS[used]
  if (soon !== undefined) setFields(peer, { initialRetry: 'scheduled', recovering: true })
  else {
    peer.initialRetry = 'limit'
    const isUnreached = !peer.localSignalAcknowledged && UNREACHED.includes(signalingFailureCode(peer.error ?? ''))
    // Only once: everybody would hear him come and go each minute.
    if (isUnreached && used === INITIAL_RETRY_DELAYS_MS.length) dropCountedNick(stay, nick)
  }
  startPeerTimer(peer, 'recover', soon ?? laterRetryMs(used) + beginAnewMs(peer), () => {
    setFields(peer, { initialRetry: undefined, recovering: false })
    if (!sameConnection() || !mayRetry() || isConnected(peer)) return emitVoice()
    stay.initialRetries.set(occupantJid, used + 1)
    renegotiatePeer(peer)
  })
  emitVoice()
}

/** After a loss of the server connection nothing is left of a planned retry but the need for it. */
export function cancelInitialRetry(peer: PeerSession): void {
  if (!isHeld(peer) || peer.initialRetry !== 'scheduled') return
  clearRecoveryTimers(peer)
  setFields(peer, { initialRetry: undefined, recovering: false, needsRecovery: true })
}
