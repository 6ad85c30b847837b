import { userErrorText } from '@/core/errorText'
import { useSession } from '@/core/session/sessionStore'

/** Why it failed, in the user's language; where nobody can say, what he can do. */
export const failureText = (error: unknown): string =>
  userErrorText(
    error,
    useSession.getState().conn === 'online'
      ? 'Сервер не принял запрос. Попробуйте ещё раз.'
      : 'Нет связи. Попробуйте, когда она появится.',
  )
