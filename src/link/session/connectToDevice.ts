import { chatName } from '@/core/chatprefs/chatName'
import { bareJid } from '@/core/jid'
import { padDeviceNumber } from '@/link/device/deviceNumber'
import type { LinkKind } from '@/link/frames/packet'
import { usableLinkClient } from '@/link/frames/usableClient'
import { BUSY_TEXT, isFreeForRequest } from '@/link/session/connectToComputer'
import { isRosterPerson, linkOwner, ownNumber, pairWith } from '@/link/session/linkAccount'
import { makeLinkSid } from '@/link/session/linkSid'
import { takeHelloSlot } from '@/link/session/requestTimes'
import { sendFromHere } from '@/link/session/send'
import { clearSessionWork, goIdle, setLinkSession, setPassword, work } from '@/link/session/sessionWork'
import { startLinkWaitTimer } from '@/link/session/waitTimer'
import { watchLinkPair } from '@/link/session/watchPair'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

function refusal(peer: string): string | null {
  if (!linkOwner()) return 'Сначала войдите в аккаунт'
  if (!usableLinkClient()) return getXmpp() ? 'Аккаунт закрывается. Войдите снова' : 'Нет сети'
  if (!ownNumber()) return 'Номер этого устройства недоступен'
  if (!isRosterPerson(peer)) return 'Связь только с человеком из списка, не с группой'
  if (!pairWith(peer)) return 'Сначала свяжите устройства в Линке'
  if (!isFreeForRequest()) return BUSY_TEXT
  return takeHelloSlot() ? null : 'Слишком часто. Подождите минуту'
}

/** Asks the contact's linked device, whatever it is. Null when the request went out, or what is wrong. */
export function connectToContactDevice(contact: string, win: boolean, kind: LinkKind | ''): string | null {
  const peer = bareJid(contact)
  const wrong = refusal(peer)
  if (wrong) return wrong
  const sid = makeLinkSid('sid')
  const number = padDeviceNumber(pairWith(peer)!.id)
  clearSessionWork()
  setPassword()
  work.route = peer
  setLinkSession({
    phase: 'out',
    peer,
    peerName: chatName(peer),
    peerId: number,
    peerKind: kind,
    sid,
    caller: true,
    win,
    note: win && kind === 'windows' ? 'Ждём ответ. Окно Link открыто.' : 'Ждём ответ. Экран ещё не открыт.',
  })
  const failure = sendFromHere(peer, 'hello', sid, { want: number })
  if (failure) {
    goIdle()
    return failure
  }
  startLinkWaitTimer(sid)
  watchLinkPair(peer)
  return null
}
