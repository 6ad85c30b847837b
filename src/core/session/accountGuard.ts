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
  return { account, check, dispose }
}
