import { fromBase64 } from '@/core/bytes'
import { TELEGRAM_API_BASE, TELEGRAM_RELAY_URL } from '@/core/deployment'
import { errorText } from '@/core/errorText'
import { parseJson } from '@/core/json'
import { log } from '@/core/log/logger'
import { platformNetFetch } from '@/core/net/platformFetch'
import type { FetchResult } from '@/core/platform/bridgeTypes'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'
import type { StickerFile } from '@/media/stickers/stickerPacks'

/* Sticker packs of Telegram, fetched with the user's own bot. The token stands in every address: none is logged. */

export const TELEGRAM_LINK_HOST = 't.me'
const PACK_LINK = /(?:https?:\/\/)?(?:t|telegram)\.me\/addstickers\/(\w+)/i

/** The short name of a pack, from a link to it or from the name itself. */
export function parseTelegramStickerLink(input: string): string | undefined {
  const text = input.trim()
  return PACK_LINK.exec(text)?.[1] ?? /^\w{2,64}$/.exec(text)?.[0]
}

/** The space's relay goes first. The Android app can reach nothing else. */
const telegramApiBases = (): string[] => {
  const relay = TELEGRAM_RELAY_URL.replace(/\/$/, '')
  return isNativeAndroid() ? [relay] : [relay, TELEGRAM_API_BASE]
}

const hostOf = (base: string): string => new URL(base).host

interface BotAnswer {
  ok: boolean
  result?: unknown
  description?: string
  error_code?: number
}

/** Telegram explains itself in the body of failed answers too. */
function answerOf({ ok, json, text, error }: FetchResult): BotAnswer | undefined {
  const body = json ?? (text ? parseJson(text) : undefined)
  if (!ok && body === undefined && !text) throw new Error(error || 'Telegram API: запрос не удался')
  return body && typeof body === 'object' && 'ok' in body ? (body as BotAnswer) : undefined
}

const INVALID_TOKEN =
  'Telegram отвечает «не найдено». Обычно это значит, что токен бота недействителен – его отозвали или перевыпустили. Впишите свой в Параметры → Стикеры. Ответ сервера: '

/** What the first reachable server answers. Throws the last failure. */
async function telegramBotCall<T>(token: string, method: string, parameters?: Record<string, string>): Promise<T> {
  const query = parameters ? `?${new URLSearchParams(parameters).toString()}` : ''
  let failure = ''
  for (const base of telegramApiBases()) {
    const host = hostOf(base)
    const noteFailure = () => log.marker('TG_API_FAIL', { method, host, message: failure })
    log.info('upload', 'tg api', { method, host })
    let answer: BotAnswer | undefined
    try {
      const url = `${base}/bot${token.trim()}/${method}${query}`
      answer = answerOf(await platformNetFetch({ url, responseType: 'json' }))
    } catch (error) {
      failure = errorText(error)
      noteFailure()
      continue
    }
    if (answer?.ok) return answer.result as T
    if (!answer) failure = `Telegram API ${method}: пустой ответ (${host})`
    else {
      const { description, error_code: code } = answer
      failure = description || `Telegram API ${method} HTTP ${code ?? '?'}`
      if (code !== 404) continue
      failure = INVALID_TOKEN + failure
      noteFailure()
    }
  }
  throw new Error(failure || `Telegram недоступен. Прокси Швейцарии и прямой ${hostOf(TELEGRAM_API_BASE)} не ответили.`)
}

async function telegramStickerFile(token: string, fileId: string): Promise<{ blob: Blob; path: string }> {
  const { file_path: path } = await telegramBotCall<{ file_path?: string }>(token, 'getFile', { file_id: fileId })
  if (!path) throw new Error('Telegram: нет file_path для стикера')
  let failure = ''
  for (const base of telegramApiBases()) {
    const url = `${base}/file/bot${token.trim()}/${path}`
    const { ok, bytes, base64, contentType, error } = await platformNetFetch({ url, responseType: 'arrayBuffer' })
    const content = bytes ?? (base64 ? fromBase64(base64) : undefined)
    if (ok && content) return { blob: new Blob([content], { type: contentType || 'application/octet-stream' }), path }
    failure = error ?? ''
    log.warn('upload', 'tg file fail', { host: hostOf(base), error })
  }
  throw new Error(failure || 'Telegram: не скачался файл стикера')
}

interface TelegramSticker {
  file_id: string
  is_video?: boolean
  is_animated?: boolean
  thumbnail?: { file_id: string }
  /** The name of `thumbnail` in older answers. */
  thumb?: { file_id: string }
}

const MIME_BY_ENDING: [RegExp, string][] = [
  [/\.png$/i, 'image/png'],
  [/\.jpe?g$/i, 'image/jpeg'],
]
const EXTENSIONS: Readonly<Record<string, string>> = { 'video/webm': 'webm', 'image/png': 'png', 'image/gif': 'gif' }

function telegramStickerMime(path: string, { is_video: isVideo }: TelegramSticker): string {
  if (isVideo || /\.webm$/i.test(path)) return 'video/webm'
  return MIME_BY_ENDING.find(([ending]) => ending.test(path))?.[1] ?? 'image/webp'
}

/** One sticker as a file; none for an animation that has no still picture: nothing here could play it. */
async function fetchSticker(token: string, sticker: TelegramSticker, name: string): Promise<StickerFile | undefined> {
  const still = (sticker.thumbnail ?? sticker.thumb)?.file_id
  if (!sticker.is_animated) {
    const { blob, path } = await telegramStickerFile(token, sticker.file_id)
    const mime = telegramStickerMime(path, sticker)
    if (!/\.tgs$/i.test(path)) return { blob, mime, name: `${name}.${EXTENSIONS[mime] ?? 'webp'}` }
  }
  if (!still) return undefined
  const { blob } = await telegramStickerFile(token, still)
  return { blob, mime: 'image/webp', name: `${name}.webp` }
}

interface TelegramPack {
  shortName: string
  title: string
  stickers: StickerFile[]
}

/** Downloads a pack, one sticker after another. Those that fail are left out. */
export async function fetchTelegramStickerPack(
  input: string,
  token: string,
  onProgress: (done: number, total: number) => void,
): Promise<TelegramPack> {
  const shortName = parseTelegramStickerLink(input)
  if (!shortName)
    throw new Error(
      `Не распознал пак. Вставь ссылку вида https://${TELEGRAM_LINK_HOST}/addstickers/PackName или short name.`,
    )
  if (!token.trim()) throw new Error('Нет токена Telegram-бота. Параметры → Общие → Стикеры.')
  const set = await telegramBotCall<{ name?: string; title?: string; stickers?: TelegramSticker[] }>(
    token,
    'getStickerSet',
    { name: shortName },
  )
  const total = set.stickers?.length ?? 0
  if (!set.stickers || total === 0) throw new Error('Пак пустой или недоступен')

  const stickers: StickerFile[] = []
  for (const [index, sticker] of set.stickers.entries()) {
    onProgress(index, total)
    try {
      const file = await fetchSticker(token, sticker, `sticker-${shortName}_${index + 1}`)
      if (file) stickers.push(file)
    } catch (error) {
      log.warn('upload', 'tg sticker skip', { index, error: errorText(error) })
    }
  }
  onProgress(total, total)
  if (stickers.length === 0) throw new Error('Не удалось скачать ни одного стикера из пака (сеть или формат).')
  return { shortName: set.name || shortName, title: set.title || shortName, stickers }
}
