import { errorText } from '@/core/errorText'
import { useSession } from '@/core/session/sessionStore'

/** Why it failed, in the user's language: the line and the server fail in English words of their own. */
export function failureText(error: unknown): string {
  const text = errorText(error)
  if (/[а-я]/i.test(text)) return text
  const online = useSession.getState().conn === 'online'
  return online ? 'Сервер не принял запрос. Попробуйте ещё раз.' : 'Нет связи. Попробуйте, когда она появится.'
}
