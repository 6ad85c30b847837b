import { useSettings } from '@/core/settings/settingsStore'
import { enrolledLinkHash, enrolledPasswordEnabled } from '@/link/device/enrollment'
import { LINK_CLOCK_WINDOW_MS, ownLinkKind } from '@/link/frames/packet'
import { linkBodyOpen, linkBodyWant } from '@/link/frames/packetBodies'
import { isDeniedContact } from '@/link/session/deniedContacts'
import { callerOf, givesWay, type IncomingPacket } from '@/link/session/incoming'
import { linkOwner, ownNumber } from '@/link/session/linkAccount'
import { challengePassword } from '@/link/session/passwordChallenge'
import { sendLinkDeny } from '@/link/session/send'
import { getLinkSession, type LinkPhase } from '@/link/session/sessionState'
import { clearSessionWork, password, setLinkSession, setPassword, work } from '@/link/session/sessionWork'
import { isEntryStopped } from '@/link/session/stoppedEntries'
import { startLinkWaitTimer } from '@/link/session/waitTimer'
import { watchLinkPair } from '@/link/session/watchPair'
import { referenceNow } from '@/core/window/referenceClock'

const BUSY_PHASES: readonly LinkPhase[] = ['up', 'pin', 'in', 'out']

/** Whether somebody else is here already. The same device may begin anew: its program may have died. */
function isBusyFor(packet: IncomingPacket): boolean {
  const { peer, id, route } = packet
  const session = getLinkSession()
  if (work.trusted) return !givesWay(packet)
  if (session.phase === 'seek') return peer !== (session.peer || password.holder) // nobody was asked yet
  if (!BUSY_PHASES.includes(session.phase) || !session.peer) return false
  const sameDevice = session.peer === peer && (session.peerId === '' || session.peerId === id)
  return !sameDevice || (work.route.includes('/') && work.route !== route)
}

/** Both ask each other: the smaller number wins, and the other device puts that request before its user. */
const isAskedItself = ({ id }: IncomingPacket): boolean => getLinkSession().phase === 'out' && ownNumber() < id

/** What happens to a request: refused, put before the user, or opened by the computer's password. */
function decideLinkHello(request: {
  denied: boolean
  /** The owner lets people in by password. */
  open: boolean
  /** The caller brings one. */
  wantsOpen: boolean
  hasPin: boolean
  /** Only a computer can be entered without anybody there. */
  canHost: boolean
}): 'deny' | 'ask' | 'pin' | 'nopin' {
  if (request.denied) return 'deny'
  if (!request.wantsOpen || !request.open || !request.canHost) return 'ask'
  return request.hasPin ? 'pin' : 'nopin'
}

export function askUser(packet: IncomingPacket): void {
  const { peer, route, sid, ts } = packet
  clearSessionWork()
  setPassword()
  work.route = route
  setLinkSession({
    ...callerOf(packet),
    phase: 'in',
    note: 'Хотят связаться. Экран откроется, только если примете и на компьютере выберете монитор.',
  })
  watchLinkPair(peer)
  const left = ts + LINK_CLOCK_WINDOW_MS - referenceNow()
  if (getLinkSession().sid === sid) startLinkWaitTimer(sid, Math.min(LINK_CLOCK_WINDOW_MS, Math.max(0, left)))
}

/** Somebody asks this device for a session. */
export function answerHello(packet: IncomingPacket): void {
  const { peer, route, sid } = packet
  const want = linkBodyWant(packet)
  if (want !== null && want !== ownNumber()) return
  if (isBusyFor(packet)) return sendLinkDeny(route, sid, isDeniedContact(peer) ? 'closed' : 'busy')
  const owner = linkOwner()
  if (isAskedItself(packet)) return
  const decision = decideLinkHello({
    denied: isDeniedContact(peer),
    open: enrolledPasswordEnabled(owner, useSettings.getState().linkOpen) && !isEntryStopped(peer),
    wantsOpen: linkBodyOpen(packet),
    hasPin: enrolledLinkHash(owner) !== '',
    canHost: ownLinkKind() === 'windows',
  })
  if (decision === 'ask') askUser(packet)
  else if (decision === 'pin') challengePassword(packet)
  else sendLinkDeny(route, sid, decision === 'deny' ? 'closed' : 'nopin')
}
