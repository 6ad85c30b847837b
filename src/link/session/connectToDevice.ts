import { bareJid } from '@/core/jid'
import { padDeviceNumber } from '@/link/device/deviceNumber'
import type { LinkKind } from '@/link/frames/packet'
import { usableLinkClient } from '@/link/frames/usableClient'
import { BUSY_TEXT, isFreeForRequest } from '@/link/session/connectToComputer'
import { isRosterPerson, linkOwner, ownNumber, pairWith } from '@/link/session/linkAccount'
import { takeHelloSlot } from '@/link/session/requestTimes'
import { askDevice } from '@/link/session/sendHello'
import { setPassword } from '@/link/session/sessionWork'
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
  setPassword()
  const note = win && kind === 'windows' ? 'Ждём ответ. Окно Link открыто.' : 'Ждём ответ. Экран ещё не открыт.'
  return askDevice(peer, { peer, peerId: padDeviceNumber(pairWith(peer)!.id), peerKind: kind, win, note })
}
