import { useSession } from '@/core/session/sessionStore'
import type { SessionState } from '@/core/session/sessionState'

/** Settles as soon as that holds of the session; false when it doesn't in time. */
export function untilSession(holds: (session: SessionState) => boolean, ms: number): Promise<boolean> {
  if (holds(useSession.getState())) return Promise.resolve(true)
  return new Promise((resolve) => {
    const settle = (held: boolean) => {
      stop()
      clearTimeout(timer)
      resolve(held)
    }
    const timer = setTimeout(() => settle(false), ms)
    const stop = useSession.subscribe((session) => holds(session) && settle(true))
  })
}
