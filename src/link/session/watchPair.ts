import { onLinkPairChange, samePair } from '@/link/pairing/pairCache'
import { linkOwner, pairWith } from '@/link/session/linkAccount'
import { goIdle, whileSessionRuns } from '@/link/session/sessionWork'

/** Ends the session when its devices aren't paired any more, wherever the pair was broken. */
export function watchLinkPair(peer: string): void {
  const owner = linkOwner()
  const pair = pairWith(peer)
  const check = () => {
    if (linkOwner() !== owner || !samePair(pairWith(peer), pair))
      goIdle('Связь устройств в Линке удалена. Сеанс закрыт.')
  }
  whileSessionRuns('pair', onLinkPairChange(check))
  check()
}
