import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'

/** Stops work that belongs to the account signed in now: `check` throws once another one was, even for a moment. */
export function accountGuard(failure: () => Error) {
  const account = bareJid(useSession.getState().jid)
  let changed = false
  const dispose = useSession.subscribe(({ jid }) => {
    changed ||= bareJid(jid) !== account
  })
  const check = (): void => {
    if (changed) throw failure()
  }
  /** Waits for the work, then checks. */
  const step = async <T>(work: Promise<T>): Promise<T> => {
    const result = await work
    check()
    return result
  }
  return { account, check, step, dispose }
}
