import { takeLocalIce } from '@/cabinmedia/link/candidateQueue'
import { TOGETHER_MS } from '@/cabinmedia/link/candidates'
import { deliverDescription, newEnd, type SignalledEnd } from '@/cabinmedia/link/deliverDescription'
import { endSession, sendJingle, type TerminateReason } from '@/cabinmedia/link/sendJingle'
import { screenServers } from '@/cabinmedia/screen/screenServers'
import { noteTresicDiagnostic, type TresicDiagnosticCode } from '@/cabins/tresicDiagnostics'
import { type CandidateIssue, noteCandidateIssue } from '@/calls/ice/candidateIssues'
import { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import type { taskQueue } from '@/core/taskQueue'

const CONNECT_WITHIN_MS = 20_000
/** A server connection that is gone for a moment needs no new connection. */
const DISCONNECT_GRACE_MS = 8000

/** Why another try may help: with "connectivity" only over a relay. */
export type RetryKind = 'signaling' | 'connectivity'

/** A connection that carries the sound of one member's computer to one other. */
export interface RobotPeer extends SignalledEnd {
  readonly room: string
  readonly nick: string
  readonly role: 'send' | 'recv'
  /** What comes from the other side is done in its order. */
  readonly inOrder: ReturnType<typeof taskQueue>
  /** Whoever wanted the connection still does. */
  readonly isWanted: () => boolean
  readonly retry?: (kind: RetryKind) => void
  readonly onConnected?: () => void
  iceIssues: CandidateIssue[]
  failure?: TresicDiagnosticCode
  connectTimer?: ReturnType<typeof setTimeout>
  candidateTimer?: ReturnType<typeof setTimeout>
}

export const robotPeers = new Map<string, RobotPeer>()

/** What is heard may have changed: a connection stands, or one has gone. */
let onChange = (_peer: RobotPeer) => {}
export const watchRobotPeers = (listener: (peer: RobotPeer) => void): void => void (onChange = listener)

export const isHeld = (peer: RobotPeer): boolean => robotPeers.get(peer.sid) === peer
export const isCurrentRobot = (peer: RobotPeer): boolean => isHeld(peer) && peer.isWanted()
export const isRobotConnected = ({ webrtc }: RobotPeer): boolean => webrtc.pc.connectionState === 'connected'
export const robotsOf = (role: RobotPeer['role'], occupantJid?: string): RobotPeer[] =>
  [...robotPeers.values()].filter(
    (peer) => peer.role === role && (occupantJid === undefined || peer.occupantJid === occupantJid),
  )

export const noteRobot = (peer: RobotPeer, code: TresicDiagnosticCode): void =>
  noteTresicDiagnostic(peer.room, code, {
    identity: peer,
    kind: peer.role === 'send' ? 'tresic-send' : 'tresic-receive',
  })

/** Without a word to the other side. */
export function dropRobot(peer: RobotPeer): void {
  if (!isHeld(peer)) return
  clearTimeout(peer.connectTimer)
  clearTimeout(peer.candidateTimer)
  robotPeers.delete(peer.sid)
  peer.webrtc.close()
  onChange(peer)
}

export function endRobot(peer: RobotPeer, reason: TerminateReason): void {
  if (!isHeld(peer)) return
  dropRobot(peer)
  void endSession(peer.occupantJid, peer.sid, reason)
}

/** Something went wrong with the agreement, not with the way. */
export function failSignaling(peer: RobotPeer): void {
  noteRobot(peer, 'TRESIC_SIGNAL_FAILED')
  endRobot(peer, 'failed-application')
  peer.retry?.('signaling')
}

function failConnection(peer: RobotPeer, text: string): void {
  peer.failure = 'TRESIC_PEER_TIMEOUT'
  noteRobot(peer, 'TRESIC_PEER_TIMEOUT')
  endRobot(peer, 'connectivity-error')
  if (peer.role === 'recv') showToast(text)
  peer.retry?.('connectivity')
}

export function armRobotDeadline(peer: RobotPeer, ms = CONNECT_WITHIN_MS): void {
  if (peer.connectTimer !== undefined || isRobotConnected(peer)) return
  peer.connectTimer = setTimeout(() => {
    peer.connectTimer = undefined
    if (isCurrentRobot(peer) && !isRobotConnected(peer)) failConnection(peer, 'Музыка робота TREsic не подключилась')
  }, ms)
}

export function flushRobotIce(peer: RobotPeer): void {
  const iq = isCurrentRobot(peer) && peer.jingleReady && takeLocalIce(peer)
  if (iq) void sendJingle(iq, (error) => log.warn('call', '[robot] send', error))
}

function onState(peer: RobotPeer, state: RTCPeerConnectionState): void {
  if (!isCurrentRobot(peer)) return
  if (state === 'connected') {
    clearTimeout(peer.connectTimer)
    peer.connectTimer = undefined
    peer.onConnected?.()
    onChange(peer)
  } else if (state === 'disconnected') armRobotDeadline(peer, DISCONNECT_GRACE_MS)
  else if (state === 'failed') failConnection(peer, 'Музыка робота TREsic прервалась')
}

type Fields = Pick<
  RobotPeer,
  'room' | 'nick' | 'occupantJid' | 'sid' | 'role' | 'inOrder' | 'isWanted' | 'retry' | 'onConnected'
>

/** A connection, still without a description. */
export function openRobotPeer(
  fields: Fields,
  { onlyRelay = false, tune }: { onlyRelay?: boolean; tune?: (peer: RobotPeer) => Promise<void> } = {},
): RobotPeer {
  const whenCurrent = (act: (peer: RobotPeer) => void) => () => {
    if (isCurrentRobot(peer)) act(peer)
  }
  const webrtc = new PeerMediaSession(
    screenServers(),
    {
      tuneSenders: () => tune?.(peer),
      onRemoteStream: whenCurrent((current) => onChange(current)),
      onIceCandidate(candidate) {
        if (!isCurrentRobot(peer)) return
        peer.pendingLocalIce.push(candidate)
        if (peer.pendingLocalIce.length === 1) peer.candidateTimer = setTimeout(() => flushRobotIce(peer), TOGETHER_MS)
      },
      onIceCandidateError(issue) {
        if (isCurrentRobot(peer)) peer.iceIssues = noteCandidateIssue(peer.iceIssues, issue)
      },
      onConnectionState: (state) => onState(peer, state),
    },
    onlyRelay ? 'relay' : 'all',
  )
  const peer: RobotPeer = {
    ...fields,
    webrtc,
    ...newEnd(),
    iceIssues: [],
  }
  robotPeers.set(peer.sid, peer)
  return peer
}

export const deliverRobot = (
  peer: RobotPeer,
  action: 'session-initiate' | 'session-accept',
  sdp: string,
  options: Omit<Parameters<typeof deliverDescription>[3], 'isCurrent'> = {},
): Promise<boolean> => deliverDescription(peer, action, sdp, { ...options, isCurrent: () => isCurrentRobot(peer) })
