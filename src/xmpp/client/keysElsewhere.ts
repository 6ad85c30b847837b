import { perAccount } from '@/core/account/perAccount'

export const KEYS_ELSEWHERE = 'Шифрование открыто в другой вкладке. Закройте её и войдите снова.'

export const KEYS_UNSUPPORTED = 'Браузер не поддерживает защищённое хранилище. Откройте приложение или другой браузер.'
export const KEYS_FAILED = 'Не удалось открыть ключи шифрования. Сообщения сохранены, отправка защищена.'

/** One window alone may use an account's keys. */
export const isElsewhereError = (error: unknown): boolean => String(error).includes('OMEMO_BROWSER_ACCOUNT_IN_USE')

/** Whether another window has the keys: then no text is offered in the clear here. */
export const keysPlace = perAccount(() => ({ elsewhere: false }))
