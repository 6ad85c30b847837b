import { linkIceServers } from '@/link/desk/iceServers'
import { stopDeskTransport } from '@/link/desk/transport'
import type { TrustedGrant } from '@/link/grants/grantRules'
import type { PairedDevice } from '@/link/pairing/pairCache'
import type { IncomingPacket } from '@/link/session/incoming'
import { getLinkSession, IDLE_SESSION, type LinkSessionState, useLinkSession } from '@/link/session/sessionState'

/** What a session by a grant stands on. The grant itself is known on the computer that gave it. */
export interface LinkTrustedContext {
  owner: string
  /** The number of the computer that is seen. */
  hostDevice: string
  peer: string
  device: PairedDevice
  grant?: TrustedGrant
}

/** The computer's side of a password check. */
export interface PendingChallenge {
  sid: string
  nonce: string
  /** The stored hash that the challenge was made for. */
  hash: string
  /** It is on its way: before that, nobody can answer it. */
  sent: boolean
  /** A proof is being judged, and no other will be. */
  judging: boolean
}

/** What the session needs beside the state that screens see. Each request begins with a new one. */
const freshWork = () => ({
  /** The contact's address that this session's packets go to. */
  route: '',
  trusted: null as LinkTrustedContext | null,
  /** Signals of the remote desktop that came before it was there. */
  signals: [] as IncomingPacket[],
  challenge: null as PendingChallenge | null,
  /** The owner is asked, though the contact has a grant. */
  trustedHello: null as IncomingPacket | null,
  /** The desktop begins with mouse and keyboard on. */
  auto: false,
  /** Of a search by number. */
  findSid: '',
})
export let work = freshWork()

/** What the user asked for by number and password. Kept for a repeat, until the session ends. */
const noPassword = () => ({ typed: '', last: '', number: '', holder: '', refused: () => {} })
export let password = noPassword()
export function setPassword(fields: Partial<ReturnType<typeof noPassword>> = {}): void {
  password = { ...noPassword(), ...fields }
}

const undo = new Map<string, () => void>()

/** Something that runs beside the session until it is cleared. A new one of the same name ends the former. */
export function whileSessionRuns(name: string, stop: () => void): void {
  undo.get(name)?.()
  undo.set(name, stop)
}
export function stopBeside(name: string): void {
  undo.get(name)?.()
  undo.delete(name)
}

/** Ends whatever runs for the session, silently. What waits for it finds itself stale. */
export function clearSessionWork(): void {
  work = freshWork()
  for (const name of undo.keys()) stopBeside(name)
  stopDeskTransport()
}

/** For whatever waits: whether it is still for the request or session of this moment. */
export function captureWork(): () => boolean {
  const current = work
  return () => work === current
}

export function patchLinkSession(fields: Partial<LinkSessionState>): void {
  useLinkSession.setState(fields)
}

/** Begins a request or a session in the place of whatever was. */
export function setLinkSession(fields: Partial<LinkSessionState>): void {
  if (fields.phase) void linkIceServers() // known by the time when somebody accepts
  useLinkSession.setState({ ...IDLE_SESSION, ...fields }, true)
}

/** Ends it. `note`: how, for the user. */
export function goIdle(note = '', { win = false } = {}): void {
  clearSessionWork()
  setPassword()
  setLinkSession({ note, win })
}

/** Where this session's packets go. */
export const sessionRoute = (): string => work.route || getLinkSession().peer
