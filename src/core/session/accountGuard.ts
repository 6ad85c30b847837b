import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'

/**
 * For long work that belongs to the account signed in now: `check` throws if that has signed out since, even for a moment.
 * Call `dispose` at the end. Where nobody must be told, `captureSession` is enough.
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
