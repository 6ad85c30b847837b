import { type Negotiation, newNegotiation } from '@/calls/jingle/negotiation'
import type { CallSession } from '@/calls/lifecycle/callSession'
import type { PeerMediaSession } from '@/calls/peer/peerMediaSession'
import { newRestartState, type RestartState } from '@/calls/recovery/restartState'
import { type JingleRole, otherRole } from '@/calls/sdp/directions'
import { newVideoState, type VideoState } from '@/calls/video/videoState'
import type { VoiceHandle } from '@/calls/voice/voiceOwnership'
import type { Element } from '@/xmpp/client/createXmppClient'

/** Everything that belongs to one call. It is made with the call and dropped with it, so nothing is ever reset. */
export interface Call {
  /** Replaced on every change. */
  session: CallSession
  readonly role: JingleRole
  /** The peer's device; none before one answered. */
  peerFullJid: string | undefined
  /** Devices of the peer that answered too, and lost the call to another one. */
  readonly turnedAway: Set<string>
  /** As Jingle names the caller's device. */
  initiatorJid: string
  /** This device took the incoming call. */
  acceptedHere: boolean
  /** It rang while the device slept: another one may have taken it. */
  sleptThrough?: true
  /** A hangup is under way. */
  ending: boolean
  /** An offer that came before this device had the voice. */
  parkedInitiate?: { from: string; jingle: Element }
  /** A device of the peer said that it rings. */
  ringsThere: boolean
  /** What this side told last on the way to a connection; none once both hear each other. */
  lastWord?: () => Promise<void>
  /** Ends the wait for an answer. */
  stopNoAnswer?: () => void
  /** When the invitation was repeated for a device that woke up. */
  proposedAgainAt: number
  voice?: VoiceHandle
  /** The microphone and the connection are being opened, or are open. */
  preparing?: Promise<PeerMediaSession>
  media?: PeerMediaSession
  /** The peer could be heard at least once. */
  everConnected: boolean
  readonly negotiation: Negotiation
  readonly restart: RestartState
  readonly video: VideoState
  /** The servers that help both sides to reach each other; asked for while it still rings. */
  servers?: Promise<RTCIceServer[]>
  /** What ends with the call: timers, watches. */
  readonly cleanUps: Set<() => void>
}

export const newCall = (session: CallSession, role: JingleRole, peerFullJid?: string): Call => ({
  session,
  role,
  peerFullJid,
  turnedAway: new Set(),
  initiatorJid: '',
  acceptedHere: false,
  ending: false,
  ringsThere: false,
  proposedAgainAt: 0,
  everConnected: false,
  negotiation: newNegotiation(),
  restart: newRestartState(),
  video: newVideoState(),
  cleanUps: new Set(),
})

export const peerRole = ({ role }: Call): JingleRole => otherRole(role)

/** Where the peer is reached: its device when one is known, else all of them. */
export const peerAddress = ({ peerFullJid, session }: Call): string => peerFullJid ?? session.peerJid

/** Runs when the call ends, unless the answer was called before. */
export function untilOver(call: Call, undo: () => void): () => void {
  call.cleanUps.add(undo)
  return () => {
    if (call.cleanUps.delete(undo)) undo()
  }
}

/** A timer that dies with the call. The answer stops it. */
export function callTimer(call: Call, ms: number, action: () => void): () => void {
  const stop = untilOver(call, () => clearTimeout(timer))
  const timer = setTimeout(() => {
    stop()
    action()
  }, ms)
  return stop
}
