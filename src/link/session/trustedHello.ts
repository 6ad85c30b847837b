import { chatName } from '@/core/chatprefs/chatName'
import { showToast } from '@/core/notify/toast'
import { setFields } from '@/core/setFields'
import { ownLinkKind } from '@/link/frames/packet'
import { linkBodyWant } from '@/link/frames/packetBodies'
import { findUsableGrant, recordGrantConnected } from '@/link/grants/trustedGrants'
import { askUser } from '@/link/session/answerHello'
import { isDeniedContact } from '@/link/session/deniedContacts'
import { isFreeForRequest } from '@/link/session/connectToComputer'
import { endLinkSession } from '@/link/session/endSession'
import { callerOf, givesWay, type IncomingPacket } from '@/link/session/incoming'
import { linkOwner, ownNumber } from '@/link/session/linkAccount'
import { noticeVisit } from '@/link/session/noticeVisit'
import { sendFromHere, sendLinkDeny } from '@/link/session/send'
import { getLinkSession } from '@/link/session/sessionState'
import { clearSessionWork, goIdle, setLinkSession, setPassword, work } from '@/link/session/sessionWork'
import { startLinkDesk } from '@/link/session/startDesk'
import { isEntryStopped } from '@/link/session/stoppedEntries'
import { isTrustedContextValid, watchTrustedContext } from '@/link/session/trustedContext'
import { watchLinkPair } from '@/link/session/watchPair'

function tellOwner(peer: string): void {
  showToast(`${chatName(peer)} начал доверенный сеанс. Его можно остановить в Линке.`)
  noticeVisit('Доверенный сеанс Линка', 'Откройте Tremzor, чтобы увидеть сеанс или остановить доступ.')
}

const usableGrant = ({ peer, pair }: IncomingPacket) =>
  isDeniedContact(peer) ? null : findUsableGrant(linkOwner(), ownNumber(), peer, pair)

/** Somebody enters by a grant: nobody is asked, but the owner hears of it. */
export function answerTrustedHello(packet: IncomingPacket): void {
  const { peer, route, sid } = packet
  const number = ownNumber()
  if (!number || linkBodyWant(packet) !== number || ownLinkKind() !== 'windows') return
  if (!usableGrant(packet)) return sendLinkDeny(route, sid, 'trusted')
  if (!isFreeForRequest() && !givesWay(packet)) return sendLinkDeny(route, sid, 'busy')
  if (!isEntryStopped(peer)) return void letInByGrant(packet, { control: true })
  askUser(packet)
  if (getLinkSession().sid === sid) work.trustedHello = packet
}

/** Without `control` he only looks, whatever his grant says. False when that doesn't hold any more. */
export function letInByGrant(packet: IncomingPacket, { control }: { control: boolean }): boolean {
  const { peer, route, sid, pair } = packet
  const [owner, number] = [linkOwner(), ownNumber()]
  const grant = usableGrant(packet)
  if (!grant || !recordGrantConnected(owner, number, grant)) {
    sendLinkDeny(route, sid, 'trusted')
    if (getLinkSession().sid === sid) goIdle()
    return false
  }
  const mode = control ? grant.mode : 'view'

  clearSessionWork()
  setPassword()
  const context = { owner, hostDevice: number, peer, device: pair, grant }
  setFields(work, { route, trusted: context })
  setLinkSession({
    ...callerOf(packet),
    phase: 'up',
    win: true,
    trusted: mode,
    note: mode === 'control' ? 'Доверенный сеанс с управлением.' : 'Доверенный сеанс для просмотра.',
  })
  watchLinkPair(peer)
  watchTrustedContext(context)
  if (!isTrustedContextValid(context) || sendFromHere(route, 'trusted-accept', sid, { mode })) {
    endLinkSession()
    return false
  }
  tellOwner(peer)
  void startLinkDesk()
  return true
}
