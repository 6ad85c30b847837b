import { useSession } from '@/core/session/sessionStore'
import { onLinkPairChange, samePair } from '@/link/pairing/pairCache'
import { endSessionWith } from '@/link/session/endSession'
import { isRosterPerson, linkOwner, pairWith } from '@/link/session/linkAccount'
import { goIdle, whileSessionRuns, work } from '@/link/session/sessionWork'

/** Ends the session when its devices aren't paired any more, wherever that was broken, or its people no contacts. */
export function watchLinkPair(peer: string): void {
  const owner = linkOwner()
  const pair = pairWith(peer)
  const check = () => {
    if (linkOwner() !== owner || !samePair(pairWith(peer), pair))
      goIdle('Связь устройств в Линке удалена. Сеанс закрыт.')
  }
  const checkContact = () => {
    if (!work.trusted && !isRosterPerson(peer)) endSessionWith('Доступ для этого контакта закрыт')
  }
  const stops = [
    onLinkPairChange(check),
    useSession.subscribe(({ contacts }, before) => contacts !== before.contacts && checkContact()),
  ]
  whileSessionRuns('pair', () => stops.forEach((stop) => stop()))
  check()
}
