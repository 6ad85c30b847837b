import { type Bytes, fromBase64 } from '@/core/bytes'
import { log } from '@/core/log/logger'
import { fetchErrorText } from '@/core/net/fetchErrorText'
import { isAllowedFetchUrl, MAX_FETCH_BYTES, maxFetchRedirects, redirectDecision } from '@/core/net/fetchPolicy'
import { fetchShell, platformNetFetch } from '@/core/net/platformFetch'
import { type FetchProgress, readBodyLimited } from '@/core/net/readBody'
import { whileBytesArrive } from '@/core/net/whileBytesArrive'
import type { FetchResult } from '@/core/platform/bridgeTypes'
import type { TraceStepKind } from '@/core/traces/processTrace'
import { asWebUrl } from '@/media/transport/encryptedLink'
import { type MediaFetchDetail, MediaFetchError } from '@/media/transport/mediaErrors'

/** Hears what is being done, for the process trace. */
export type StepListener = (kind: TraceStepKind, text: string, detail?: string) => void

export interface FetchedMedia {
  buf: Bytes
  mime?: string
  /** Whether the shell or the page itself brought it. */
  via: 'bridge' | 'fetch'
  status?: number
}

/** An encrypted link counts as the web address behind it. */
function linkHostAndScheme(url: string): { host: string; scheme: string } {
  const address = asWebUrl(url)
  if (!URL.canParse(address)) return { host: '?', scheme: '?' }
  const { host, protocol } = new URL(address)
  return { host, scheme: protocol.slice(0, -1) }
}

type DirectResult = { buf: Bytes; mime?: string; status: number } | { buf?: undefined; status: number; error: string }

/** A GET by the page that checks every redirect it gets to see. */
export const directMediaFetch = (url: string, onProgress?: FetchProgress): Promise<DirectResult> =>
  whileBytesArrive((signal, report) => fetchChecked(url, signal, report), onProgress)

async function fetchChecked(url: string, signal: AbortSignal, onProgress: FetchProgress): Promise<DirectResult> {
  let next = url
  for (let redirects = 0; ; redirects++) {
    if (!isAllowedFetchUrl(next)) return { status: 0, error: 'URL not allowed' }
    const response = await fetch(next, { redirect: 'manual', signal })
    if (response.type === 'opaqueredirect') return { status: 0, error: 'URL not allowed' }
    const { status, headers } = response
    const dropBody = () => response.body?.cancel().catch(() => {})
    const refuse = async (error: string) => {
      await dropBody()
      return { status, error }
    }
    const decision = redirectDecision(next, status, headers.get('location'))
    if (decision === 'deny') return refuse('URL not allowed')
    if (decision !== 'done') {
      if (redirects === maxFetchRedirects()) return refuse('слишком много перенаправлений')
      await dropBody()
      next = decision
      continue
    }
    if (!response.ok) return refuse(`HTTP ${status}`)
    if (Number(headers.get('content-length')) > MAX_FETCH_BYTES) return refuse('response too large')
    const buf = await readBodyLimited(response, onProgress)
    return buf
      ? { buf, mime: headers.get('content-type') || undefined, status }
      : { status, error: 'response too large' }
  }
}

/** The fetched body, or why there is none. */
function bodyOf({ ok, status = 0, bytes, base64, error }: FetchResult): Bytes | string {
  if (ok && bytes) return bytes
  if (ok && base64 !== undefined) {
    // Judged by its text first: one that is too large isn't even decoded.
    const padding = base64.endsWith('==') ? 2 : base64.endsWith('=') ? 1 : 0
    if ((base64.length * 3) / 4 - padding > MAX_FETCH_BYTES) return 'response too large'
    return fromBase64(base64)
  }
  if (status >= 300 && error !== 'URL not allowed' && error !== 'response too large') return `HTTP ${status}`
  return error ? fetchErrorText(error) : 'пустой ответ загрузки'
}

const SHELL_LABELS = { desktop: 'приложение Windows', android: 'приложение Android', web: 'браузер' }

/** Fetches an attachment through the shell, and by the page itself when the shell can't. Throws `MediaFetchError`. */
export async function fetchMediaBytes(
  url: string,
  onStep: StepListener = () => {},
  onProgress?: FetchProgress,
): Promise<FetchedMedia> {
  const { host, scheme } = linkHostAndScheme(url)
  const shell = fetchShell()
  const via = shell.hasBridge ? 'bridge' : 'fetch'
  let detail: MediaFetchDetail = { url: `${scheme}://${host}`, host, scheme, ...shell }

  const fail = (error: string, failedVia: 'bridge' | 'fetch' = via) => {
    detail = { ...detail, [`${failedVia}Error`]: error }
    const failure = new MediaFetchError(detail)
    log.error('upload', 'media bytes fail', detail)
    onStep('error', 'Не удалось получить файл', failure.message)
    return failure
  }
  const succeed = (result: FetchedMedia): FetchedMedia => {
    const { buf, mime, status } = result
    onProgress?.(buf.length, buf.length)
    log.info('upload', 'media bytes ok', { path: result.via, host, status, bytes: buf.length, mime })
    onStep('ok', 'Файл получен', `путь ${result.via}, HTTP ${status ?? 'неизвестен'}, ${buf.length} байт`)
    return result
  }

  /** Whoever heard how large it is may not want it: nothing failed then, and no other way is tried. */
  let refusal: Error | undefined
  const report: FetchProgress | undefined =
    onProgress &&
    ((received, total) => {
      try {
        onProgress(received, total)
      } catch (error) {
        refusal = error as Error
        throw error
      }
    })

  if (!isAllowedFetchUrl(url)) throw fail('URL not allowed')
  onStep(
    'info',
    via === 'bridge' ? 'Пробую через мост приложения' : 'Загружаем через браузер',
    `оболочка: ${SHELL_LABELS[shell.shell]}${shell.hasBridge ? '' : ', моста нет'}`,
  )
  const answer = await platformNetFetch({ url, responseType: 'arrayBuffer' }, report)
  if (refusal) throw refusal
  const { status } = answer
  detail = { ...detail, [`${via}Status`]: status }
  const body = fetchedBody(answer)
  if (typeof body !== 'string') return succeed({ buf: body, mime: answer.contentType || undefined, via, status })
  if (via === 'fetch' || (status ?? 0) >= 300 || body === 'URL not allowed' || body === 'response too large')
    throw fail(body)

  detail = { ...detail, bridgeError: body }
  log.warn('upload', 'media bridge miss', detail)
  onStep('warn', 'Мост не отдал файл', [status && `ответ ${status}`, body].filter(Boolean).join(', '))
  onStep('info', 'Пробую напрямую из браузера', `запасной путь, origin ${shell.origin}`)
  let direct: DirectResult
  try {
    direct = await directMediaFetch(url, report)
  } catch (error) {
    throw refusal ?? fail(fetchErrorText(error), 'fetch')
  }
  detail = { ...detail, fetchStatus: direct.status }
  if (!direct.buf) throw fail(direct.error, 'fetch')
  return succeed({ buf: direct.buf, mime: direct.mime, via: 'fetch', status: direct.status })
}

/** The body of an answer, or why there is none. */
export function fetchedBody(answer: FetchResult): Bytes | string {
  try {
    return bodyOf(answer)
  } catch (error) {
    return fetchErrorText(error)
  }
}
