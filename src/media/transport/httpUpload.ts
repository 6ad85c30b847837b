/* XEP-0363: HTTP File Upload */

import { perAccount } from '@/core/account/perAccount'
import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { setFields } from '@/core/setFields'
import {
  isPermanentUploadError,
  megabytes,
  overLimit,
  ServiceAway,
  tooLarge,
  UPLOAD_BROKE,
  UploadError,
  uploadErrorFromIq,
} from '@/media/transport/uploadErrors'
import { fetchUploadLimit, uploadServiceHost } from '@/media/transport/uploadLimit'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import type { UploadProgress } from '@/xmpp/ports'
import { whileConnected } from '@/xmpp/client/whileConnected'

const MAX_UPLOAD_BYTES = 2 * 1024 ** 3
const SLOT_TIMEOUT_MS = 90_000
const PROBE_MS = 10_000
/** Then an upload is over whose bytes don't go any more. A film may take a night on a slow line. */
const SILENCE_MS = 180_000
/** A proxy may hide the service's answers: then a file is tried so often all the same. */
const BLIND_TRY_MS = 10 * 60_000
const NO_PLACE = 'Сервер не принял файл. Попробуйте ещё раз.'

interface UploadedFile {
  /** Answers with the same bytes later. */
  getUrl: string
  putUrl: string
}

/** The place that an upload didn't reach, and when. The service may be away for an evening. */
const lastFailure = perAccount((): { putUrl?: string; at: number } => ({ at: 0 }))

/**
 * The service counts each place that it gives against a day's share, also where no file ever comes. So nobody asks for
 * one while it doesn't answer: an empty upload to the last place tells, whatever it says to that.
 */
async function demandService(): Promise<void> {
  const { putUrl, at } = lastFailure()
  if (!putUrl || Date.now() - at > BLIND_TRY_MS) return
  const status = await fetch(putUrl, { method: 'PUT', signal: AbortSignal.timeout(PROBE_MS) }).then(
    (answer) => answer.status,
    () => 0,
  )
  if (status === 0 || status >= 500) throw new ServiceAway()
}

/** Puts the bytes on the space's file service. They must be encrypted already: whoever has the address can read them. */
export async function uploadViaHttpSlot(
  file: Blob,
  name: string,
  mime?: string,
  onProgress?: UploadProgress,
): Promise<UploadedFile> {
  const client = getXmpp()
  if (!client) throw new Error('Не подключены')
  if (file.size === 0) throw new Error('Пустой файл')
  if (file.size > MAX_UPLOAD_BYTES)
    throw tooLarge('Файл больше 2 ГБ – отправьте его напрямую без серверов (P2P).', MAX_UPLOAD_BYTES)
  const limit = await fetchUploadLimit()
  if (limit !== null && file.size > limit) throw overLimit(file.size, limit)

  await demandService()
  const type = mime || 'application/octet-stream'
  const slot = await requestSlot(client, { filename: name, size: String(file.size), 'content-type': type })
  const put = slot.getChild('put')
  const putUrl = put?.attrs.url
  const getUrl = slot.getChild('get')?.attrs.url
  if (!put || !putUrl || !getUrl) throw new Error(NO_PLACE)

  try {
    await putFile(file, putUrl, putHeaders(type, put), onProgress)
    delete lastFailure().putUrl
  } catch (error) {
    if (!isPermanentUploadError(error)) setFields(lastFailure(), { putUrl, at: Date.now() })
    throw error
  }
  log.info('upload', 'PUT ok', { putUrl, getUrl })
  return { getUrl, putUrl }
}

async function requestSlot(client: XmppClient, attributes: Record<string, string>): Promise<Element> {
  const host = uploadServiceHost()
  log.info('upload', 'request slot', { host, ...attributes })
  const request = xml('request', { xmlns: NS.HTTP_UPLOAD, ...attributes })
  try {
    const iq = xml('iq', { type: 'get', to: host, id: makeId('up') }, request)
    const answer = await whileConnected(client, client.iqCaller.request(iq, SLOT_TIMEOUT_MS), UPLOAD_BROKE)
    const slot = answer.getChild('slot', NS.HTTP_UPLOAD) ?? answer.getChild('slot')
    if (!slot) throw new Error(NO_PLACE)
    return slot
  } catch (error) {
    if (error instanceof Error && error.name === 'TimeoutError')
      throw new Error('Сервер не ответил на запрос загрузки (90с)', { cause: error })
    const refusal = uploadErrorFromIq(error)
    if (!refusal) throw error
    log.warn('upload', 'сервер отказал в слоте', { size: attributes.size, reason: refusal.message })
    throw refusal
  }
}

function putHeaders(type: string, put: Element): Map<string, string> {
  const headers = new Map([['content-type', type]])
  for (const header of put.getChildren('header')) {
    const name = header.attrs.name?.toLowerCase()
    const value = header.text()
    if (name && value) headers.set(name, value)
  }
  return headers
}

/** Not `fetch`, which doesn't tell how much has gone. */
function putFile(
  file: Blob,
  url: string,
  headers: Map<string, string>,
  onProgress: UploadProgress = () => {},
): Promise<void> {
  let silence: ReturnType<typeof setTimeout> | undefined
  return new Promise<void>((resolve, reject) => {
    const request = new XMLHttpRequest()
    const end = (error: unknown) => {
      reject(error)
      request.abort()
    }
    const listen = () => {
      clearTimeout(silence)
      silence = setTimeout(end, SILENCE_MS, new Error('Загрузка файла: таймаут сети. Файл сохранён, попробуем ещё раз'))
    }
    request.open('PUT', url)
    for (const [name, value] of headers)
      try {
        request.setRequestHeader(name, value)
      } catch {
        // Not a header that a page may send: the server decides whether it can do without.
      }
    request.upload.onprogress = ({ lengthComputable, loaded, total }) => {
      listen()
      try {
        if (lengthComputable && total > 0) onProgress(Math.round((loaded / total) * 100))
      } catch (error) {
        end(error)
      }
    }
    request.onload = () => {
      const refusal = refusalOf(request.status, file.size)
      if (refusal) reject(refusal)
      else resolve()
    }
    request.onerror = request.onabort = () => reject(new Error(UPLOAD_BROKE))
    onProgress(0)
    listen()
    request.send(file)
  }).finally(() => {
    clearTimeout(silence)
    onProgress(null)
  })
}

function refusalOf(status: number, size: number): UploadError | undefined {
  if (status >= 200 && status <= 299) return undefined
  if (status === 413)
    return tooLarge(`Сервер не принял файл ${megabytes(size)}: слишком большой (413). Отправьте напрямую (P2P).`)
  return new UploadError(`Сервер ответил ${status} на загрузку файла.`, { permanent: status >= 400 && status <= 499 })
}
