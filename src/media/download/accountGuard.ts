import { accountGuard } from '@/core/session/accountGuard'
import { abortError } from '@/media/transport/mediaErrors'

/** For the download of an attachment, which ends with its account. */
export const accountChangeGuard = () => accountGuard(() => abortError('Аккаунт изменился. Сохранение отменено.'))
