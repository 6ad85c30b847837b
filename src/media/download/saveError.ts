import { plainText } from '@/core/log/serializeLogData'
import { redactLogText } from '@/core/log/redaction'

const MAX_LENGTH = 600
const HIDDEN_PATH = '[путь скрыт]'

/** What went wrong, for a toast or a report: without file names, local data and places on this device. */
export function sanitizeSaveError(error: unknown, fileName?: string): string {
  const text = (error instanceof Error ? error.message : error ? plainText(error) : '') || 'Неизвестная ошибка'
  return redactLogText(fileName ? text.replaceAll(fileName, '[имя файла скрыто]') : text)
    .replace(/\bdata:\S*/gi, '[локальные данные скрыты]')
    .replace(/\bfile:\S*/gi, HIDDEN_PATH)
    .replace(/\b[a-z]:\\.*/gi, HIDDEN_PATH)
    .replace(/\/(storage|sdcard|data|home|Users|tmp|private|var)\/[^'"\n]*/g, HIDDEN_PATH)
    .slice(0, MAX_LENGTH)
}
