import { wait } from '@/core/wait'
import { type Bytes, toBase64 } from '@/core/bytes'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { platformBridge, type SavedFile } from '@/core/platform/bridgeTypes'
import { sanitizeFileName } from '@/core/platform/safeFileName'
import { downloadBlob } from '@/core/platform/webSaveFile'
import { traceFinish, traceStart, traceStep } from '@/core/traces/processTraces'
import { accountChangeGuard } from '@/media/download/accountGuard'
import { fetchAttachmentBytes, type FetchedAttachment, isLocalCopy } from '@/media/download/attachmentBytes'
import { attachmentFileName } from '@/media/download/attachmentFileName'
import type { DownloadProgress } from '@/media/download/downloadJobs'
import { isPlausiblePayload } from '@/media/download/payloadCheck'
import { sanitizeSaveError } from '@/media/download/saveError'
import { isAesgcmUrl } from '@/media/transport/encryptedLink'
import { isAbortError } from '@/media/transport/mediaErrors'
import type { StepListener } from '@/media/transport/mediaFetch'

export const DOWNLOAD_TRACE_PREFIX = 'media:download:'

interface SaveOptions {
  fileName?: string
  mime?: string
  onProgress?: (progress: DownloadProgress) => void
}

interface SaveResult extends SavedFile {
  /** The process trace of this save. */
  traceId: string
}

let savesMade = 0
const newTraceId = () => `${DOWNLOAD_TRACE_PREFIX}${Date.now().toString(36)}-${(++savesMade).toString(36)}`

const sourceLabel = (url: string) =>
  isAesgcmUrl(url) ? 'зашифрованное вложение' : isLocalCopy(url) ? 'локальная копия' : 'сетевое вложение'

function refuseStrangeBytes({ buf }: FetchedAttachment, fileName: string, mime: string): void {
  if (isPlausiblePayload(buf, fileName, mime)) return
  log.warn('ui', 'media payload rejected', { mime, bytes: buf.length })
  throw new Error(
    buf.length === 0
      ? 'Сервер отдал пустой файл (0 байт). Вложение скорее всего уже удалено.'
      : `Вместо файла пришло что-то другое (${buf.length} байт). Возможно, сервер отдал страницу с ошибкой.`,
  )
}

interface HandOver {
  /** Made safe: the sender chose it, and a shell makes a path of it. */
  fileName: string
  mime: string
  step: StepListener
  check: () => void
}

/** Gives the file to the shell or to the browser; undefined when the user closed the dialog. */
async function handOver(bytes: Bytes, { fileName, mime, step, check }: HandOver): Promise<SavedFile | undefined> {
  const bridge = platformBridge()
  const blob = () => new Blob([bytes], { type: mime || 'application/octet-stream' })
  if (!bridge?.saveFile) {
    step('info', 'Передаю скачивание браузеру')
    downloadBlob(fileName, blob())
    return { ok: true, browserHandoff: true }
  }
  step('info', 'Передаю файл для сохранения на устройство')
  await wait(16) // one frame, to show the phase
  check()
  const saved = bridge.saveBlob
    ? await bridge.saveBlob(blob(), fileName)
    : await bridge.saveFile({ dataBase64: toBase64(bytes), fileName, mime })
  check()
  if (saved.canceled || saved.error === 'canceled') return undefined
  if (!saved.ok) throw new Error(saved.error || 'Устройство не подтвердило сохранение файла.')
  return saved
}

const isGoneLocalCopy = (url: string, error: unknown) =>
  /^blob:/i.test(url) && /failed to fetch|networkerror|load failed/i.test(errorText(error))

/** Saves an attachment where the user wants it. Never throws; its trace tells every step. */
export async function saveAttachment(url: string, options: SaveOptions = {}): Promise<SaveResult> {
  const fileName = attachmentFileName(url, options.fileName, options.mime)
  const traceId = newTraceId()
  const step: StepListener = (kind, text, detail) => traceStep(traceId, kind, text, detail)
  const guard = accountChangeGuard()
  const { check } = guard
  const onProgress =
    options.onProgress &&
    ((progress: DownloadProgress) => {
      try {
        check()
      } catch {
        return // the bar belongs to the earlier account
      }
      options.onProgress?.(progress)
    })
  const canceled = (text: string): SaveResult => {
    step('info', text)
    traceFinish(traceId, false)
    return { ok: false, canceled: true, traceId }
  }

  traceStart(traceId, 'Скачивание вложения')
  step('info', 'Начинаю сохранение', sourceLabel(url))
  try {
    onProgress?.({ phase: 'preparing' })
    const fetched = await fetchAttachmentBytes(url, { mime: options.mime, onStep: step, onProgress, check })
    const mime = options.mime || fetched.mime || ''
    step('info', 'Проверяю полученный файл', `${fetched.buf.length} байт`)
    refuseStrangeBytes(fetched, fileName, mime)

    onProgress?.({ phase: 'saving' })
    const saved = await handOver(fetched.buf, { fileName: sanitizeFileName(fileName), mime, step, check })
    if (!saved) return canceled('Сохранение отменено пользователем')
    step('ok', saved.browserHandoff ? 'Скачивание передано браузеру' : 'Файл сохранён на устройство')
    log.info('ui', 'file saved', { bytes: fetched.buf.length })
    traceFinish(traceId, true)
    return { ...saved, traceId }
  } catch (error) {
    const failure = causeOf(error, check)
    if (isAbortError(failure)) return canceled('Сохранение отменено')
    const text = isGoneLocalCopy(url, failure)
      ? 'Локальная копия вложения больше недоступна. Откройте исходное сообщение и повторите скачивание.'
      : sanitizeSaveError(failure, fileName)
    step('error', 'Не удалось сохранить вложение', text)
    traceFinish(traceId, false)
    log.warn('ui', 'saveMedia failed', { error: text })
    return { ok: false, error: text, traceId }
  } finally {
    guard.dispose()
  }
}

/** Whatever failed, a change of account is the reason that counts. */
function causeOf(error: unknown, check: () => void): unknown {
  try {
    check()
    return error
  } catch (change) {
    return change
  }
}
