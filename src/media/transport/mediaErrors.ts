import type { PlatformKind } from '@/core/platform/detect'

/** How fetching an attachment went, without anything that would tell which one. */
export interface MediaFetchDetail {
  /** Scheme and host only. */
  url: string
  host: string
  scheme: string
  origin: string
  shell: PlatformKind
  hasBridge: boolean
  /** The page's own try. */
  fetchStatus?: number
  fetchError?: string
  /** The shell's. */
  bridgeStatus?: number
  bridgeError?: string
}

/** The attachment didn't come. The message is for the user. */
export class MediaFetchError extends Error {
  override readonly name = 'MediaFetchError'
  readonly detail: MediaFetchDetail

  constructor(detail: MediaFetchDetail) {
    super(mediaFetchMessage(detail))
    this.detail = detail
  }
}

/** The link's key is missing, or it isn't that of these bytes. Trying again can't help. */
export class MediaKeyError extends Error {
  override readonly name = 'MediaKeyError'
  constructor(message = 'Ключ вложения не подходит. Файл повреждён или зашифрован другим ключом.') {
    super(message)
  }
}

export const abortError = (message = 'Загрузка отменена'): Error => new DOMException(message, 'AbortError')
export const isAbortError = (error: unknown): boolean => error instanceof Error && error.name === 'AbortError'

/** What the address itself forbids: no other way of fetching changes it. */
const REFUSED = /URL not allowed|response too large/i

function mediaFetchMessage(detail: MediaFetchDetail): string {
  const { fetchStatus = 0, bridgeStatus = 0, fetchError, bridgeError } = detail
  const host = detail.host || 'сервер'
  const error = fetchError || bridgeError || ''
  if (/URL not allowed/i.test(error)) return 'Адрес вложения или его перенаправление не разрешены.'
  if (/response too large/i.test(error)) return 'Размер вложения превышает допустимый для загрузки.'
  const status = fetchStatus >= 300 ? fetchStatus : bridgeStatus
  if (status === 404 || status === 410)
    return `Сервер ${host} не нашёл файл (HTTP ${status}). Возможно, он удалён или срок хранения закончился.`
  if (status === 401 || status === 403) return `${host} отказал в доступе к файлу (HTTP ${status}).`
  if (status >= 300) return `${host} ответил HTTP ${status} и файл не отдал.`
  if (/timeout|timed out|aborted|aborterror|время ожидания/i.test(error))
    return `Не дождались файла с ${host}. Повторите загрузку после проверки связи.`
  if (/failed to fetch|networkerror|load failed|cors|transport unavailable/i.test(error))
    return `Не удалось получить файл с ${host}. Возможны проблемы сети, DNS, TLS или доступа браузера (CORS). Точная причина пока неизвестна.`
  const reasons = [bridgeError, fetchError].filter(Boolean).join(' / ')
  return reasons ? `Не удалось скачать с ${host}: ${reasons}` : `Не удалось скачать с ${host}.`
}

const MEDIA_KEY_ERROR_TEXT = /invalid aesgcm|bad hex|ключ вложения|нет ключа/i
const MEDIA_ACCESS_ERROR_TEXT = /cors|заголовком доступа|обновите приложение/i
const MEDIA_NETWORK_ERROR_TEXT =
  /не скачался|обрыв сети|не удалось скачать|failed to fetch|networkerror|load failed|проверьте связь/i

/** The server's answer, where there was one. */
function mediaErrorStatus(error: unknown): number | undefined {
  if (!(error instanceof MediaFetchError)) return undefined
  return error.detail.fetchStatus || error.detail.bridgeStatus || undefined
}

/** "network" is worth another try; "key" and "other" are final. */
export type MediaFailure = 'key' | 'network' | 'other'

export function classifyMediaError(error: unknown): MediaFailure {
  const { name, message } = error instanceof Error ? error : { name: '', message: String(error) }
  if (name === 'MediaKeyError' || name === 'OperationError' || MEDIA_KEY_ERROR_TEXT.test(message)) return 'key'
  if (name === 'AbortError') return 'other'
  const status = mediaErrorStatus(error) ?? 0
  if ([401, 403, 404, 410].includes(status)) return 'other'
  if (error instanceof MediaFetchError) {
    const { bridgeError = '', fetchError = '' } = error.detail
    if (REFUSED.test(`${bridgeError} ${fetchError}`)) return 'other'
    const final = status >= 400 && status <= 499 && status !== 408 && status !== 429
    return final ? 'other' : 'network'
  }
  if (MEDIA_ACCESS_ERROR_TEXT.test(message)) return 'other'
  return name === 'NetworkError' || MEDIA_NETWORK_ERROR_TEXT.test(message) ? 'network' : 'other'
}

const AUTOMATIC_RETRIES = 6
const LONGEST_RETRY_MS = 30_000

/** How long to wait before the next automatic try; undefined when none is to come. */
export function mediaRetryDelay(error: unknown, retriesMade: number): number | undefined {
  if (retriesMade >= AUTOMATIC_RETRIES || classifyMediaError(error) !== 'network') return undefined
  return Math.round(Math.min(LONGEST_RETRY_MS, 1000 * 2 ** retriesMade) * (0.7 + Math.random() * 0.6))
}
