import { ReconnectWindow } from '@/link/desk/reconnectWindow'
import { restartDeskIce } from '@/link/desk/signalling'
import { isDeskOfferer } from '@/link/desk/transport'
import { endLinkSession, endSessionWith } from '@/link/session/endSession'
import { linkSessionDisplay } from '@/link/session/sessionDisplay'
import { getLinkSession } from '@/link/session/sessionState'
import { clearSessionWork, patchLinkSession, whileSessionRuns, work } from '@/link/session/sessionWork'
import { watchLinkPair } from '@/link/session/watchPair'

const runs = () => getLinkSession().phase === 'up'

/** A short loss of the connection doesn't end a session. */
export const linkReconnectWindow = new ReconnectWindow({
  retry() {
    if (runs() && getLinkSession().lost && isDeskOfferer()) void restartDeskIce()
  },
  expire() {
    if (!runs()) return
    if (work.trusted?.grant) return endLinkSession()
    if (linkSessionDisplay(getLinkSession()) === 'plaque')
      return endSessionWith('Связь не вернулась за 30 с. Сеанс закрыт.')
    offerRetry('Связь не вернулась за 30 с.')
  },
})

/** The connection is gone for good, but its window stays and asks whether to try again. */
export function offerRetry(note: string): void {
  clearSessionWork()
  patchLinkSession({ phase: 'ask', sid: '', lost: false, note })
  watchLinkPair(getLinkSession().peer)
}

/** The remote desktop says how its connection does. */
export function noteDeskLink(event: 'down' | 'up'): void {
  const { lost } = getLinkSession()
  if (!runs()) return
  if (event === 'down' && !lost) {
    whileSessionRuns('reconnect', () => linkReconnectWindow.stop())
    linkReconnectWindow.drop()
    patchLinkSession({ lost: true, note: 'Связь оборвалась. Восстанавливаем.' })
  } else if (event === 'up' && lost) {
    linkReconnectWindow.back()
    patchLinkSession({ lost: false, note: 'Связь вернулась.' })
  }
}
