import { openCabin } from '@/cabinmedia/ports'
import { takeLocalIce } from '@/cabinmedia/link/candidateQueue'
import { TOGETHER_MS } from '@/cabinmedia/link/candidates'
import { deliverDescription, newEnd, type SignalledEnd } from '@/cabinmedia/link/deliverDescription'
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
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { CallSignalSecurityError } from '@/core/protocol/elementTree'
import { captureSession, type SameAccount } from '@/xmpp/client/captureSession'

/** A connection that carries one member's screen to one other. The viewer asks for it. */
export interface ScreenPeer extends SignalledEnd {
  readonly nick: string
  readonly role: 'recv' | 'send'
  readonly room: string
  /** The picture doesn't run through the server: losing the connection to it ends nothing. */
  readonly sameAccount: SameAccount
  /** The picture was there. */
  everConnected: boolean
  /** What a viewer does when the way to the picture breaks, or never comes about. `text`: that, for the user. */
  readonly onBroken?: (peer: ScreenPeer, text: string) => void
  connectTimer?: ReturnType<typeof setTimeout>
  candidateTimer?: ReturnType<typeof setTimeout>
  /** Runs while a viewer is missing from the room. */
  awayTimer?: ReturnType<typeof setTimeout>
}

export const screenPeers = new Map<string, ScreenPeer>()

/** A link that was dropped retires the wish to watch too. */
let watchTurn = 0
export const raiseWatchTurn = (): number => ++watchTurn
export const isWatchTurn = (turn: number): boolean => turn === watchTurn

export const isCurrentLink = (peer: ScreenPeer): boolean =>
  screenPeers.get(peer.sid) === peer && openCabin.room() === peer.room && peer.sameAccount()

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
  fields: Pick<ScreenPeer, 'nick' | 'occupantJid' | 'sid' | 'role' | 'webrtc' | 'onBroken'>,
): ScreenPeer {
  return {
    ...fields,
    room: openCabin.room() ?? '',
    sameAccount: captureSession().sameAccount,
    everConnected: false,
    ...newEnd(),
  }
}

export function dropLink(peer: ScreenPeer): void {
  if (screenPeers.get(peer.sid) !== peer) return
  const watched = peer.role === 'recv' && isCurrentLink(peer)
  clearTimeout(peer.connectTimer)
  clearTimeout(peer.candidateTimer)
  clearTimeout(peer.awayTimer)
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

type Delivery = Parameters<typeof deliverDescription>[3]

export const deliverScreen = (
  peer: ScreenPeer,
  action: 'session-initiate' | 'session-accept',
  sdp: string,
  options: Omit<Delivery, 'isCurrent'> = {},
): Promise<boolean> => deliverDescription(peer, action, sdp, { ...options, isCurrent: () => isCurrentLink(peer) })
