import { chatName } from '@/core/chatprefs/chatName'
import { showToast } from '@/core/notify/toast'
import { setFields } from '@/core/setFields'
import { addRecentLink } from '@/link/book/recentLinks'
import { linkBodyDenyReason, linkBodyMode } from '@/link/frames/packetBodies'
import { forgetWrongPin, savePeerPin } from '@/link/hub/savedPasswords'
import { type IncomingPacket, isAskedKind } from '@/link/session/incoming'
import { linkOwner } from '@/link/session/linkAccount'
import { linkDenyText } from '@/link/session/denyText'
import { getLinkSession } from '@/link/session/sessionState'
import { goIdle, password, patchLinkSession, work } from '@/link/session/sessionWork'
import { startLinkDesk } from '@/link/session/startDesk'
import { isWaitOver, stopLinkWaitTimer } from '@/link/session/waitTimer'

/** The other side lets this device in. */
export function takeAccept(packet: IncomingPacket): void {
  const { action, id, kind, peer, route } = packet
  const mode = action === 'trusted-accept' ? linkBodyMode(packet) : null
  const fits = work.trusted ? mode !== null && kind === 'windows' : action === 'accept'
  if (!fits || !isAskedKind(packet) || isWaitOver()) return
  // Only a password that was checked: the owner may have let him in instead.
  if (getLinkSession().phase === 'pin') void savePeerPin(password.number, password.last)
  stopLinkWaitTimer()
  setFields(work, { route, auto: false })
  patchLinkSession({
    phase: 'up',
    peerId: id,
    peerKind: kind,
    lost: false,
    win: true,
    ...(mode && { trusted: mode }),
    note: mode
      ? 'Доверенный сеанс открыт.'
      : 'Связь есть. Экран открывает компьютер. Управление выключено, пока там не нажмут кнопку.',
  })
  addRecentLink(linkOwner(), { jid: peer, id, name: chatName(peer) })
  void startLinkDesk()
}

export function takeDeny(packet: IncomingPacket): void {
  const reason = linkBodyDenyReason(packet)
  const text = linkDenyText(reason)
  const { number, last, refused } = password
  if (getLinkSession().win) showToast(text)
  goIdle(text)
  if (reason !== 'pin') return
  void forgetWrongPin(number, last)
  refused()
}
