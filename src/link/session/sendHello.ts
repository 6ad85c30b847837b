import { chatName } from '@/core/chatprefs/chatName'
import { bareJid } from '@/core/jid'
import { setFields } from '@/core/setFields'
import { padDeviceNumber } from '@/link/device/deviceNumber'
import type { LinkKind } from '@/link/frames/packet'
import { type PairedDevice, samePair } from '@/link/pairing/pairCache'
import { isRosterPerson, linkOwner, linkRoute, ownNumber, pairWith } from '@/link/session/linkAccount'
import { takeHelloSlot } from '@/link/session/requestTimes'
import { sendFromHere } from '@/link/session/send'
import { getLinkSession, type LinkSessionState } from '@/link/session/sessionState'
import { clearSessionWork, goIdle, type LinkTrustedContext, setLinkSession, work } from '@/link/session/sessionWork'
import { watchTrustedContext } from '@/link/session/trustedContext'
import { startLinkWaitTimer } from '@/link/session/waitTimer'
import { watchLinkPair } from '@/link/session/watchPair'
import { makeLinkSid } from '@/link/session/linkSid'

interface HelloRequest {
  /** The device that is asked, a full JID. */
  address: string
  kind: LinkKind
  /** The session shows its window at once. */
  win: boolean
  /** The number of the device that is asked. */
  number: string
  /** The user typed a password. */
  open: boolean
  /** Enters by a grant; the device that gave it. */
  trusted?: PairedDevice
}

function waitingNote({ open, trusted }: HelloRequest): string {
  if (trusted) return 'Проверяем доверенный доступ.'
  return open
    ? 'Ждём этот компьютер. Возможность входа по PIN зависит от настроек на нём.'
    : 'Ждём подтверждения на компьютере.'
}

/** Asks one device for a session, if that may be. Null when it went out, or what is wrong, for the user. */
export function sendLinkHello(request: HelloRequest): string | null {
  const { address, kind, win, number, open, trusted } = request
  const peer = bareJid(address)
  const pair = pairWith(peer)
  if (!ownNumber()) return 'Номер этого устройства недоступен'
  if (!isRosterPerson(peer)) return 'Этот номер не у человека из списка'
  if (!pair || padDeviceNumber(pair.id) !== number || (trusted && !samePair(pair, trusted)))
    return 'Сначала свяжите устройства в Линке'
  if (open && !takeHelloSlot()) return 'Слишком часто. Подождите минуту'

  const route = linkRoute(address)
  const asked = { peer, peerId: number, peerKind: kind, win, note: waitingNote(request) }
  const context = trusted && { owner: linkOwner(), hostDevice: number, peer, device: trusted }
  return askDevice(route, asked, context ? { trusted: context } : { open })
}

type Asked = Pick<LinkSessionState, 'peer' | 'peerId' | 'peerKind' | 'win' | 'note'>

/**
 * Begins the session and sends the hello, for callers that have checked whether they may. Null when it went out, or what is
 * wrong, for the user.
 */
export function askDevice(
  route: string,
  asked: Asked,
  { open, trusted = null }: { open?: boolean; trusted?: LinkTrustedContext | null } = {},
): string | null {
  const { peer, peerId } = asked
  const sid = makeLinkSid('sid')
  clearSessionWork()
  setFields(work, { route, trusted })
  setLinkSession({ phase: 'out', ...asked, peerName: chatName(peer), sid, caller: true })
  const failure = sendFromHere(route, trusted ? 'trusted-hello' : 'hello', sid, { open, want: peerId })
  if (failure) {
    goIdle()
    return failure
  }
  startLinkWaitTimer(sid)
  watchLinkPair(peer)
  if (trusted && getLinkSession().sid === sid) watchTrustedContext(trusted) // the watch may have ended it
  return null
}
