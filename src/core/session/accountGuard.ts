import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'

/**
 * `sameAccount()` for long work that must tell the user why it stopped: `check` throws once the account has signed out, also
 * if it is back. Call `dispose` at the end.
 */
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
