import { useDeskState } from '@/link/desk/deskState'
import { acceptsDeskSignal } from '@/link/desk/reconnectWindow'
import type { TrustedDeskContext } from '@/link/desk/deskLink'
import { applyDeskSignal, type DeskSignalAction } from '@/link/desk/signalling'
import { hasDeskTransport, startDeskTransport } from '@/link/desk/transport'
import type { TrustedMode } from '@/link/frames/packetBodies'
import { endLinkSession, endSessionWith } from '@/link/session/endSession'
import { type IncomingPacket, isSessionPacket } from '@/link/session/incoming'
import { linkReconnectWindow, offerRetry } from '@/link/session/reconnect'
import { sendFromHere } from '@/link/session/send'
import { linkSessionDisplay } from '@/link/session/sessionDisplay'
import { getLinkSession } from '@/link/session/sessionState'
import { captureWork, sessionRoute, stopBeside, whileSessionRuns, work } from '@/link/session/sessionWork'
import { isTrustedContextValid } from '@/link/session/trustedContext'

const MAX_QUEUED_SIGNALS = 40
/** A session that nobody sees would keep everybody else out of the computer, or wait for one that has died. */
const OPENING_MS = 60_000

function trustedDesk(mode: TrustedMode): TrustedDeskContext {
  const context = work.trusted
  const { sourceId, displayId, expiresAt } = context?.grant ?? {}
  // Asked for each click. Any change that matters clears the context at once.
  const authorized = () => work.trusted === context && (expiresAt === undefined || Date.now() < expiresAt)
  return { mode, authorized, ...(sourceId !== undefined && { sourceId, displayId, expiresAt }) }
}

function endUnlessOpened(): void {
  const isCurrent = captureWork()
  const timer = setTimeout(() => {
    const session = getLinkSession()
    if (!isCurrent() || session.phase !== 'up') return
    const note = 'Канал Link не открылся.'
    if (session.caller && linkSessionDisplay(session) === 'window') offerRetry(note)
    else endSessionWith(note)
  }, OPENING_MS)
  // From then on a channel that closes is a lost connection, or the other one's goodbye is on its way.
  const ignore = useDeskState.subscribe(({ open }, before) => open && !before.open && stopBeside('opening'))
  whileSessionRuns('opening', () => {
    clearTimeout(timer)
    ignore()
  })
}

/** The session is up: connects the two screens. */
export async function startLinkDesk(): Promise<void> {
  const isCurrent = captureWork()
  const { sid, peerKind, caller, trusted: mode } = getLinkSession()
  const { auto, trusted } = work
  work.auto = false
  if (mode && !isTrustedContextValid(trusted)) return endLinkSession()
  endUnlessOpened()
  await startDeskTransport({ sid, peerKind, caller, auto, ...(mode && { trusted: trustedDesk(mode) }) })
  while (isCurrent() && getLinkSession().phase === 'up' && work.signals.length) {
    const signal = work.signals.shift()!
    if (isSessionPacket(signal)) apply(signal)
  }
}

function apply({ action, sid, body }: IncomingPacket): void {
  void applyDeskSignal({ action: action as DeskSignalAction, sid, body })
}

/** An offer, answer or candidate: some come before the remote desktop is there. */
export function takeDeskSignal(packet: IncomingPacket): void {
  const { action, route, sid } = packet
  // He mends a session that is over here: the goodbye got lost.
  if (action === 'offer' && sid !== getLinkSession().sid) return void sendFromHere(route, 'bye', sid)
  const accepted = acceptsDeskSignal({
    samePeer: isSessionPacket(packet),
    sessionSid: getLinkSession().sid,
    packetSid: packet.sid,
    lostAt: linkReconnectWindow.lostAt,
    now: Date.now(),
  })
  if (!accepted || linkReconnectWindow.expired) return
  const { signals } = work
  if (getLinkSession().phase === 'up' && hasDeskTransport() && !signals.length) apply(packet)
  else if (signals.length < MAX_QUEUED_SIGNALS) signals.push(packet)
}

/** Carries the remote desktop's own signals; false when they can't go out. */
export function sendDeskSignal(action: DeskSignalAction, body: string): boolean {
  const { phase, peer, sid } = getLinkSession()
  if (!peer || !sid || phase === 'idle' || phase === 'seek' || phase === 'pin') return false
  return sendFromHere(sessionRoute(), action, sid, body) === null
}
