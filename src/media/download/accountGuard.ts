import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { abortError } from '@/media/transport/mediaErrors'

/** Stops work that belongs to the account signed in now: `check` throws once another one was, even for a moment. */
export function accountChangeGuard() {
  const account = bareJid(useSession.getState().jid)
  let changed = false
  const dispose = useSession.subscribe(({ jid }) => {
    changed ||= bareJid(jid) !== account
  })
  const check = (): void => {
    if (changed) throw abortError('Аккаунт изменился. Сохранение отменено.')
  }
  return { check, dispose }
}
