import type { LinkPhase } from '@/link/session/sessionState'
import { getLinkSession } from '@/link/session/sessionState'
import { goIdle, stopBeside, whileSessionRuns } from '@/link/session/sessionWork'

const WAIT_MS = 60_000
const WAITING: readonly LinkPhase[] = ['in', 'out', 'pin']

let deadline: number | null = null

export const isWaitOver = (): boolean => deadline !== null && Date.now() >= deadline

/** Nobody waits for ever: an interrupted request would keep everybody else out of this computer. */
export function startLinkWaitTimer(sid: string, ms = WAIT_MS): void {
  const timer = setTimeout(() => {
    const session = getLinkSession()
    if (session.sid === sid && WAITING.includes(session.phase))
      goIdle('Время ожидания истекло. Можно отправить новый запрос.')
  }, ms)
  whileSessionRuns('wait', () => {
    clearTimeout(timer)
    deadline = null
  })
  deadline = Date.now() + ms
}

export const stopLinkWaitTimer = (): void => stopBeside('wait')
