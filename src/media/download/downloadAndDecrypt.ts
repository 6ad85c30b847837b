import type { Bytes } from '@/core/bytes'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import type { FetchProgress } from '@/core/net/readBody'
import { traceFinish, traceStart, traceStep } from '@/core/traces/processTraces'
import { withTimeout } from '@/core/withTimeout'
import { formatByteSize } from '@/media/download/byteSize'
import {
  acquireDownloadSlot,
  mediaDownloadConcurrency,
  mustWaitForSlot,
  releaseMediaDownloadSlot,
  type SlotOptions,
  waitingDownloadCount,
} from '@/media/download/downloadSlots'
import { fetchWithin } from '@/media/download/largeFiles'
import { decryptAesGcm } from '@/media/transport/attachmentCipher'
import { type EncryptedLink, parseAesgcmUrl } from '@/media/transport/encryptedLink'
import { abortError, isAbortError, MediaKeyError } from '@/media/transport/mediaErrors'
import { type FetchedMedia, fetchMediaBytes, type StepListener } from '@/media/transport/mediaFetch'

/** As long as for an upload: a shell that fetches by itself tells nothing on its way. */
const MEDIA_DOWNLOAD_TIMEOUT_MS = 30 * 60 * 1000

export interface DownloadOptions extends SlotOptions {
  /** A larger file isn't fetched, where its size is told before. */
  mostBytes?: number
  onProgress?: FetchProgress
  /** The bytes are there and are being decrypted. */
  onDecrypt?: () => void
}

let mediaCacheGeneration = 0

/** Moves when the account changes: what was begun before is dropped. */
export const getMediaCacheGeneration = (): number => mediaCacheGeneration
export function dropRunningDownloads(): void {
  mediaCacheGeneration++
}

/** The process trace of an encrypted link. */
export const mediaTraceId = (link: string): string => `media:${link}`

const linkHost = (url: string): string => (URL.canParse(url) ? new URL(url).host : 'неизвестный сервер')

/** A link for people: the file and where it lies. */
function describeMediaLink(url: string): string {
  if (!URL.canParse(url)) return 'вложение'
  const { pathname, host } = new URL(url)
  return `${pathname.split('/').findLast(Boolean) ?? 'файл'} с ${host}`
}

/** Rejects when the promise takes longer; the work behind it goes on unheard. */
const withDownloadTimeout = <T>(promise: Promise<T>, ms: number): Promise<T> =>
  withTimeout(promise, ms, `Файл не скачался за ${Math.floor(ms / 1000)} с. Проверьте связь и попробуйте снова.`)

const seconds = (since: number) => ((performance.now() - since) / 1000).toFixed(1)

async function waitForSlot(options: DownloadOptions, step: StepListener): Promise<void> {
  if (!mustWaitForSlot()) return acquireDownloadSlot(options)
  const since = performance.now()
  const limit = mediaDownloadConcurrency()
  step('info', 'Жду очереди', `одновременно качаем не больше ${limit} файлов, впереди ${waitingDownloadCount() + 1}`)
  await acquireDownloadSlot(options)
  step('ok', 'Место в очереди получено', `ждали ${seconds(since)}с`)
}

const PATH_LABELS: Record<FetchedMedia['via'], string> = { bridge: 'мост приложения', fetch: 'браузер' }

async function download(url: string, options: DownloadOptions, step: StepListener, isCurrent: () => boolean) {
  log.info('upload', 'aesgcm download', { host: linkHost(url) })
  step('info', 'Скачиваю файл с сервера', linkHost(url))
  options.onProgress?.(0, null)
  const since = performance.now()
  const report: FetchProgress = (received, total) => {
    if (isCurrent()) options.onProgress?.(received, total)
  }
  const { buf, via } = await fetchWithin(options.mostBytes, report, (within) =>
    withDownloadTimeout(fetchMediaBytes(url, step, within), MEDIA_DOWNLOAD_TIMEOUT_MS),
  )
  if (!isCurrent()) throw abortError()
  const rate = Math.round(buf.length / Math.max(0.001, (performance.now() - since) / 1000))
  step(
    'ok',
    `Скачано ${formatByteSize(buf.length)}`,
    `за ${seconds(since)}с, ${formatByteSize(rate)}/с, путь: ${PATH_LABELS[via]}`,
  )
  return buf
}

async function decrypt(encrypted: Bytes, link: EncryptedLink): Promise<Bytes> {
  try {
    return await decryptAesGcm(encrypted, link)
  } catch (error) {
    throw isAbortError(error) ? error : new MediaKeyError()
  }
}

/**
 * Downloads an encrypted attachment when its turn comes and makes something of its plain bytes. Every step goes into
 * the link's process trace.
 */
export async function downloadAndDecrypt<T>(
  link: string,
  options: DownloadOptions,
  makeResult: (plain: Bytes, httpsUrl: string) => T | Promise<T>,
): Promise<T> {
  const parsed = parseAesgcmUrl(link)
  if (!parsed) throw new MediaKeyError('В ссылке нет ключа, файл открыть нельзя.')
  const generation = mediaCacheGeneration
  const isCurrent = () => generation === mediaCacheGeneration
  const trace = mediaTraceId(link)
  const step: StepListener = (kind, text, detail) => traceStep(trace, kind, text, detail)
  traceStart(trace, `Расшифровка вложения: ${describeMediaLink(parsed.httpsUrl)}`)
  step('info', 'Ссылка разобрана, файл зашифрован', 'AES-256-GCM, ключ лежит в самой ссылке и на сервер не попадает')
  let holdsSlot = false
  try {
    await waitForSlot(options, step)
    holdsSlot = true
    if (!isCurrent()) throw abortError()
    const began = performance.now()
    const encrypted = await download(parsed.httpsUrl, options, step, isCurrent)
    const since = performance.now()
    step('info', 'Расшифровываю')
    options.onDecrypt?.()
    const plain = await decrypt(encrypted, parsed)
    if (!isCurrent()) throw abortError()
    const result = await makeResult(plain, parsed.httpsUrl)
    if (!isCurrent()) throw abortError()
    const took = Math.round(performance.now() - since)
    step('ok', 'Расшифровано', `за ${took}мс`)
    traceFinish(trace, true)
    log.info('upload', 'aesgcm готово', { bytes: plain.length, downloadMs: Math.round(since - began), decryptMs: took })
    return result
  } catch (error) {
    if (isAbortError(error)) step('info', 'Отменено', 'компонент скрылся из вида')
    else step('error', 'Не получилось', errorText(error))
    traceFinish(trace, false)
    throw error
  } finally {
    if (holdsSlot) releaseMediaDownloadSlot()
  }
}
