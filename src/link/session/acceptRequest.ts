import { isDeniedContact } from '@/link/session/deniedContacts'
import { endLinkSession } from '@/link/session/endSession'
import { isRosterPerson, ownNumber } from '@/link/session/linkAccount'
import { sendFromHere } from '@/link/session/send'
import { getLinkSession } from '@/link/session/sessionState'
import { patchLinkSession, sessionRoute, work } from '@/link/session/sessionWork'
import { startLinkDesk } from '@/link/session/startDesk'
import { stopEntries } from '@/link/session/stoppedEntries'
import { letInByGrant } from '@/link/session/trustedHello'
import { isWaitOver, stopLinkWaitTimer } from '@/link/session/waitTimer'

/** The user lets the waiting contact in, at once with mouse and keyboard when `control`. Null, or what is wrong. */
export function acceptLinkRequest({ control }: { control: boolean }): string | null {
  const { phase, peer, sid } = getLinkSession()
  if (phase !== 'in' || !peer || !sid) return 'Некого принимать'
  if (isWaitOver()) return 'Время ожидания истекло'
  if (!isRosterPerson(peer) || isDeniedContact(peer)) {
    endLinkSession()
    return 'Доступ для этого контакта закрыт'
  }
  if (!ownNumber()) return 'Номер этого устройства недоступен'
  const { trustedHello } = work
  if (trustedHello) {
    if (!letInByGrant(trustedHello, { control })) return 'Доступ для этого контакта закрыт'
    stopEntries(peer, false)
    return null
  }
  const failure = sendFromHere(sessionRoute(), 'accept', sid)
  if (failure) return failure
  stopEntries(peer, false)
  stopLinkWaitTimer()
  work.auto = control
  patchLinkSession({
    phase: 'up',
    lost: false,
    win: true,
    note: control
      ? 'Связь есть. Открываю экран и включаю управление.'
      : 'Связь есть. Выберите монитор для просмотра – управление выключено.',
  })
  void startLinkDesk()
  return null
}
