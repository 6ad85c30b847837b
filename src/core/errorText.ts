import { log } from '@/core/log/logger'

/** What a caught value says. */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** Why a server refused, as its protocol calls it; empty when that isn't what failed. */
export const conditionOf = (error: unknown): string => (error as { condition?: string } | undefined)?.condition ?? ''

/**
 * What the browser, the connection and the server say in English, with the name of the error before it. The first
 * counts.
 */
const FAILURES: [RegExp, string][] = [
  [/: Not connected$/, 'Нет соединения с сервером'],
  [/: Upload network error$/, 'Связь оборвалась при загрузке'],
  [/quota|ENOSPC|no space|disk (is )?full/i, 'Не хватает места. Освободите его на устройстве и попробуйте ещё раз.'],
  [
    /^Not(Readable|Found)Error:.*\b(file|I\/O)\b/i,
    'Файл не прочитался: его изменили или перенесли. Выберите его ещё раз.',
  ],
  [/^(NotReadable|TrackStart)Error/, 'Камера или микрофон заняты другой программой. Закройте её и попробуйте ещё раз.'],
  [/^(NotAllowed|Security)Error|permission denied/i, 'Нет доступа. Разрешите его в настройках браузера или системы.'],
  [/^(NotFound|Overconstrained)Error/, 'Устройство не найдено. Проверьте, подключено ли оно.'],
  [/timeout|timed out/i, 'Ответа нет слишком долго. Попробуйте ещё раз.'],
  [/failed to fetch|network ?error|load failed|disconnect/i, 'Связь оборвалась. Попробуйте ещё раз.'],
]

/** The same for the user, in his language. `otherwise` stands for words that would tell him nothing. */
export function userErrorText(error: unknown, otherwise = 'Не получилось. Попробуйте ещё раз.'): string {
  const text = errorText(error)
  if (/[а-яё]/i.test(text)) return text
  const said = `${error instanceof Error ? error.name : ''}: ${text}`
  const known = FAILURES.find(([pattern]) => pattern.test(said))
  if (known) return known[1]
  if (text) log.warn('app', 'a failure without words for the user', error)
  return otherwise
}
