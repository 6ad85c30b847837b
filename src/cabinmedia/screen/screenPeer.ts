import { openCabin } from '@/cabinmedia/ports'
import { type CandidateEnd, takeLocalIce } from '@/cabinmedia/link/candidateQueue'
import { TOGETHER_MS } from '@/cabinmedia/link/candidates'
import { jingleIq } from '@/calls/jingle/jingleIq'
import { endSession, sendJingle, type TerminateReason } from '@/cabinmedia/link/sendJingle'
import { sendCabinPresence } from '@/cabinmedia/presence/sendCabinPresence'
import { type ScreenDiagnosticEvent, tellScreenEvent } from '@/cabinmedia/screen/screenEvents'
import {
  setConnectingNick,
  setScreenViewers,
  setWatchedScreen,
  setWatchingScreen,
} from '@/cabinmedia/state/cabinMediaState'
import { enteredStay } from '@/cabinmedia/voice/currentStay'
import { resendPresence } from '@/cabinmedia/voice/resendPresence'
import { sdpToJingleContents } from '@/calls/sdp/sdpToJingle'
import { sendSealedCallIq } from '@/calls/sealing/sealedReplies'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { CallSignalSecurityError } from '@/core/protocol/elementTree'
import { captureSession } from '@/xmpp/client/captureSession'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'

/** A connection that carries one member's screen to one other. The viewer asks for it. */
export interface ScreenPeer extends CandidateEnd {
  readonly nick: string
  readonly role: 'recv' | 'send'
  readonly room: string
  /** The connection to the server that it was agreed on over. */
  readonly sameSession: () => boolean
  localOfferSdp: string
  /** The other side has our description: addresses may follow. */
  jingleReady: boolean
  localSignalAcknowledged: boolean
  connectTimer?: ReturnType<typeof setTimeout>
  candidateTimer?: ReturnType<typeof setTimeout>
}

export const screenPeers = new Map<string, ScreenPeer>()

/** A link that was dropped retires the wish to watch too. */
let watchTurn = 0
export const raiseWatchTurn = (): number => ++watchTurn
export const isWatchTurn = (turn: number): boolean => turn === watchTurn

export const isCurrentLink = (peer: ScreenPeer): boolean =>
  screenPeers.get(peer.sid) === peer && openCabin.room() === peer.room && peer.sameSession()

export const isLinkConnected = ({ webrtc }: ScreenPeer): boolean => webrtc.pc.connectionState === 'connected'

export const linksOf = (role: ScreenPeer['role']): ScreenPeer[] =>
  [...screenPeers.values()].filter((peer) => peer.role === role)

export function tellScreen(peer: ScreenPeer, code: ScreenDiagnosticEvent['code'], failed = false): void {
  if (!isCurrentLink(peer)) return
  const kind = peer.role === 'send' ? 'screen-send' : 'screen-receive'
  tellScreenEvent({ code, identity: peer.webrtc, kind, failed })
}

/** Tells the cabin who shows and who watches. */
export async function announceScreen(room: string): Promise<void> {
  try {
    await (enteredStay()?.room === bareJid(room) ? resendPresence() : sendCabinPresence(room))
  } catch (error) {
    log.warn('call', '[screen] presence failed', error)
  }
}

export const publishViewers = (): void =>
  setScreenViewers(
    linksOf('send')
      .filter((peer) => isCurrentLink(peer) && isLinkConnected(peer))
      .map(({ nick }) => nick),
  )

export function newScreenLink(
  fields: Pick<ScreenPeer, 'nick' | 'occupantJid' | 'sid' | 'role' | 'webrtc'>,
): ScreenPeer {
  return {
    ...fields,
    room: openCabin.room() ?? '',
    sameSession: captureSession().isCurrent,
    own: null,
    toldSdp: '',
    localOfferSdp: '',
    remoteSet: false,
    jingleReady: false,
    localSignalAcknowledged: false,
    pendingLocalIce: [],
    pendingRemoteIce: [],
  }
}

export function dropLink(peer: ScreenPeer): void {
  if (screenPeers.get(peer.sid) !== peer) return
  const watched = peer.role === 'recv' && isCurrentLink(peer)
  clearTimeout(peer.connectTimer)
  clearTimeout(peer.candidateTimer)
  screenPeers.delete(peer.sid)
  if (watched) {
    raiseWatchTurn()
    setConnectingNick(null)
    setWatchedScreen(null, null)
    if (setWatchingScreen(peer.room, false)) void announceScreen(peer.room)
  }
  publishViewers()
  peer.webrtc.close()
}

/** Settles when the other side was told. */
export async function endLink(peer: ScreenPeer, reason: TerminateReason): Promise<void> {
  if (screenPeers.get(peer.sid) !== peer) return
  const current = isCurrentLink(peer)
  dropLink(peer)
  if (current) await endSession(peer.occupantJid, peer.sid, reason)
}

export const endLinks = (peers: readonly ScreenPeer[], reason: TerminateReason): Promise<unknown> =>
  Promise.all(peers.map((peer) => endLink(peer, reason)))

function noteSignalFailure(peer: ScreenPeer, error: unknown): void {
  log.warn('call', '[screen] send', error)
  const refused = error instanceof CallSignalSecurityError
  tellScreen(peer, refused ? 'SCREEN_SIGNALING_REJECTED' : 'SCREEN_SIGNALING_FAILED', true)
}

export function flushScreenIce(peer: ScreenPeer): void {
  if (!isCurrentLink(peer) || !peer.jingleReady) return
  const iq = takeLocalIce(peer, peer.role === 'recv' ? 'initiator' : 'responder')
  if (iq) void sendJingle(iq, (error) => noteSignalFailure(peer, error))
}

export function queueScreenIce(peer: ScreenPeer, candidate: RTCIceCandidate): void {
  peer.pendingLocalIce.push(candidate)
  if (peer.pendingLocalIce.length === 1) peer.candidateTimer = setTimeout(() => flushScreenIce(peer), TOGETHER_MS)
}

/** Sends an offer or answer; false when the link ended meanwhile. Rejects with what the other side has against it. */
export async function deliverScreen(
  peer: ScreenPeer,
  action: 'session-initiate' | 'session-accept',
  sdp: string,
  { initiator = getLocalJid() ?? '', first = [] }: { initiator?: string; first?: Element[] } = {},
): Promise<boolean> {
  const isOffer = action === 'session-initiate'
  const { contents, group } = sdpToJingleContents(sdp, isOffer ? 'initiator' : 'responder')
  const responder = !isOffer && { responder: getLocalJid() ?? '' }
  const children = [...first, ...(group ? [group] : []), ...contents]
  const iq = jingleIq(peer.occupantJid, { action, sid: peer.sid, initiator, ...responder }, children)
  if (!isCurrentLink(peer)) return false
  await sendSealedCallIq(iq, () => isCurrentLink(peer))
  if (!isCurrentLink(peer)) return false
  peer.localSignalAcknowledged = true
  peer.jingleReady = true
  return true
}
