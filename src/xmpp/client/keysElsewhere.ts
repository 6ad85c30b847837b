import { perAccount } from '@/core/account/perAccount'
import { userErrorText } from '@/core/errorText'
import { signal } from '@/core/signal'

export const KEYS_ELSEWHERE = 'Шифрование открыто в другой вкладке. Закройте её и войдите снова.'

export const KEYS_UNSUPPORTED = 'Браузер не поддерживает защищённое хранилище. Откройте приложение или другой браузер.'
/** Happens when a browser with an earlier version died soon after a restore. */
export const KEYS_CONFLICT =
  'Здесь остались и прежние ключи, и восстановленные. Восстановите тот же файл ещё раз: «Параметры → Шифрование → Восстановить из файла».'
export const KEYS_FAILED = 'Не удалось открыть ключи шифрования. Сообщения сохранены, отправка защищена.'

/** Problems that only the user can solve. */
export const KEYS_NEED_USER: readonly unknown[] = [KEYS_ELSEWHERE, KEYS_UNSUPPORTED, KEYS_CONFLICT]

/** One window alone may use an account's keys. */
export const isElsewhereError = (error: unknown): boolean => String(error).includes('OMEMO_BROWSER_ACCOUNT_IN_USE')

export const isConflictError = (error: unknown): boolean => String(error).includes('OMEMO browser snapshots conflict')

/** Why something with keys failed, for the user. */
export function keysErrorText(error: unknown): string {
  if (isElsewhereError(error)) return KEYS_ELSEWHERE
  return isConflictError(error) ? KEYS_CONFLICT : userErrorText(error)
}

/** Told when this window could load keys that another one had. */
export const keysTaken = signal()

/**
 * Whether another window has the keys, or the user must restore them: then this one doesn't offer to send unencrypted.
 */
export const keysPlace = perAccount(() => ({ elsewhere: false, inConflict: false }))
