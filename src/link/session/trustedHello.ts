import { showToast } from '@/core/notify/toast'
import { ownLinkKind } from '@/link/frames/packet'
import { linkBodyWant } from '@/link/frames/packetBodies'
import { findUsableGrant, recordGrantConnected } from '@/link/grants/trustedGrants'
import { isDeniedContact } from '@/link/session/deniedContacts'
import { isFreeForRequest } from '@/link/session/connectToComputer'
import { endLinkSession } from '@/link/session/endSession'
import { callerOf, givesWay, type IncomingPacket } from '@/link/session/incoming'
import { contactDisplayName, linkOwner, ownNumber } from '@/link/session/linkAccount'
import { noticeVisit } from '@/link/session/noticeVisit'
import { sendFromHere, sendLinkDeny } from '@/link/session/send'
import { clearSessionWork, setLinkSession, setPassword, work } from '@/link/session/sessionWork'
import { startLinkDesk } from '@/link/session/startDesk'
import { isTrustedContextValid, watchTrustedContext } from '@/link/session/trustedContext'
import { watchLinkPair } from '@/link/session/watchPair'

function tellOwner(peer: string): void {
  showToast(`${contactDisplayName(peer)} начал доверенный сеанс. Его можно остановить в Линке.`)
  noticeVisit('Доверенный сеанс Линка', 'Откройте Tremzor, чтобы увидеть сеанс или остановить доступ.')
}

/** Somebody enters by a grant: nobody is asked, but the owner hears of it. */
export function answerTrustedHello(packet: IncomingPacket): void {
  const { peer, route, sid, pair } = packet
  const [owner, number] = [linkOwner(), ownNumber()]
  if (!number || linkBodyWant(packet) !== number || ownLinkKind() !== 'windows') return
  const grant = findUsableGrant(owner, number, peer, pair)
  if (!grant || isDeniedContact(peer)) return sendLinkDeny(route, sid, 'trusted')
  if (!isFreeForRequest() && !givesWay(packet)) return sendLinkDeny(route, sid, 'busy')
  if (!recordGrantConnected(owner, number, grant)) return sendLinkDeny(route, sid, 'trusted')

  clearSessionWork()
  setPassword()
  const context = { owner, hostDevice: number, peer, device: pair, grant }
  Object.assign(work, { route, trusted: context })
  setLinkSession({
    ...callerOf(packet),
    phase: 'up',
    win: true,
    trusted: grant.mode,
    note: grant.mode === 'control' ? 'Доверенный сеанс с управлением.' : 'Доверенный сеанс для просмотра.',
  })
  watchLinkPair(peer)
  watchTrustedContext(context)
  if (!isTrustedContextValid(context)) return endLinkSession()
  if (sendFromHere(route, 'trusted-accept', sid, { mode: grant.mode })) return endLinkSession()
  tellOwner(peer)
  void startLinkDesk()
}
