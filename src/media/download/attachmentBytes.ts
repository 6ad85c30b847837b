import type { Bytes } from '@/core/bytes'
import type { FetchProgress } from '@/core/net/readBody'
import { accountChangeGuard } from '@/media/download/accountGuard'
import { attachmentFileName } from '@/media/download/attachmentFileName'
import { mediaObjectUrl } from '@/media/download/decryptedMedia'
import type { DownloadProgress } from '@/media/download/downloadJobs'
import { decryptAesGcm } from '@/media/transport/attachmentCipher'
import { isAesgcmUrl, parseAesgcmUrl } from '@/media/transport/encryptedLink'
import { isAbortError, MediaKeyError } from '@/media/transport/mediaErrors'
import { fetchMediaBytes, type StepListener } from '@/media/transport/mediaFetch'

export interface FetchedAttachment {
  buf: Bytes
  mime?: string
}

interface AttachmentFetch {
  mime?: string
  onStep?: StepListener
  onProgress?: (progress: DownloadProgress) => void
  /** Called between the steps; throws to give up. */
  check?: () => void
}

/** An object URL or a data URL: the bytes are on this device. */
export const isLocalCopy = (url: string): boolean => /^(blob|data):/i.test(url)

async function readLocalCopy(url: string, { mime, onStep }: AttachmentFetch): Promise<FetchedAttachment> {
  onStep?.('info', 'Читаю локальную копию вложения')
  const response = await fetch(url)
  if (!response.ok) throw new Error(`HTTP ${response.status}`)
  const buf = new Uint8Array(await response.arrayBuffer())
  return { buf, mime: mime || response.headers.get('content-type') || undefined }
}

async function downloadWithProgress(
  url: string,
  onStep?: StepListener,
  onProgress?: AttachmentFetch['onProgress'],
): Promise<FetchedAttachment> {
  const report: FetchProgress = (received, total) => onProgress?.({ phase: 'downloading', received, total })
  report(0, null)
  const { buf, mime, via, status } = await fetchMediaBytes(url, onStep, report)
  onStep?.('ok', 'Байты получены', `путь ${via}, HTTP ${status ?? 'неизвестен'}, ${buf.length} байт`)
  return { buf, mime }
}

/** The copy that the chat shows, or would show; undefined when there is none to be had. */
async function decryptedCopy(link: string, options: AttachmentFetch): Promise<FetchedAttachment | undefined> {
  const { mime, onStep, onProgress, check } = options
  onStep?.('info', 'Проверяю расшифрованную копию')
  try {
    const url = await mediaObjectUrl(
      link,
      mime,
      onProgress && {
        priority: true,
        onProgress: (received, total) => onProgress({ phase: 'downloading', received, total }),
        onDecrypt: () => onProgress({ phase: 'decrypting' }),
      },
    )
    check?.()
    return await readLocalCopy(url, options)
  } catch (error) {
    check?.()
    if (error instanceof MediaKeyError) throw error
    onStep?.('warn', 'Локальная копия недоступна. Загружаю оригинал заново.')
    return undefined
  }
}

async function downloadEncrypted(link: string, options: AttachmentFetch): Promise<FetchedAttachment> {
  const { mime, onStep, onProgress, check } = options
  const parsed = parseAesgcmUrl(link)
  if (!parsed) throw new MediaKeyError('В ссылке вложения нет корректного ключа. Файл открыть нельзя.')
  const { buf } = await downloadWithProgress(parsed.httpsUrl, onStep, onProgress)
  check?.()
  onProgress?.({ phase: 'decrypting' })
  onStep?.('info', 'Проверяю и расшифровываю вложение', 'AES-256-GCM')
  let plain: Bytes
  try {
    plain = await decryptAesGcm(buf, parsed)
  } catch (error) {
    if (isAbortError(error)) throw error
    throw new MediaKeyError('Проверка шифрования вложения не прошла. Файл повреждён или ключ не подходит.')
  }
  onStep?.('ok', 'Расшифровка подтверждена', `${plain.length} байт`)
  return { buf: plain, mime }
}

/** The plain bytes of an attachment, wherever they are. */
export async function fetchAttachmentBytes(url: string, options: AttachmentFetch = {}): Promise<FetchedAttachment> {
  const { check } = options
  check?.()
  let fetched: FetchedAttachment
  if (isLocalCopy(url)) fetched = await readLocalCopy(url, options)
  else if (isAesgcmUrl(url)) fetched = (await decryptedCopy(url, options)) ?? (await downloadEncrypted(url, options))
  else fetched = await downloadWithProgress(url, options.onStep, options.onProgress)
  check?.()
  return fetched
}

/** An attachment as a file, to send it on. Rejects when the account changes meanwhile. */
export async function fetchAttachmentAsFile(url: string, info: { fileName?: string; mime?: string }): Promise<File> {
  const guard = accountChangeGuard()
  try {
    const { buf, mime } = await fetchAttachmentBytes(url, { mime: info.mime, check: guard.check })
    const type = info.mime || mime || 'application/octet-stream'
    return new File([buf], attachmentFileName(url, info.fileName, type), { type })
  } finally {
    guard.dispose()
  }
}
