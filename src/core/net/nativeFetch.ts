import { toBase64 } from '@/core/bytes'
import { MAX_FETCH_BYTES, maxFetchRedirects, redirectDecision } from '@/core/net/fetchPolicy'
import type { FetchProgress } from '@/core/net/readBody'
import type { FetchRequest, FetchResult } from '@/core/platform/bridgeTypes'
import { nativePlugin } from '@/core/platform/nativeRuntime'

/** The Android app's own HTTP client: no cross-origin rules, and redirects can be left to the caller. */
interface NativeHttp {
  request(options: {
    url: string
    method: 'GET' | 'HEAD'
    responseType?: 'arraybuffer' | 'text' | 'json'
    connectTimeout: number
    readTimeout: number
    disableRedirects: boolean
  }): Promise<NativeHttpResponse>
}

export interface NativeHttpResponse {
  status?: number
  headers?: Record<string, string | string[]>
  /** Base64 where an array buffer was asked. */
  data?: unknown
}

export const nativeHttp = (): NativeHttp | undefined => nativePlugin<NativeHttp>('Http')

/** A header by its usual name or in lower case, the first when there are several. */
export function headerValue(headers: Record<string, string | string[]>, name: string): string | null {
  const value = headers[name] ?? headers[name.toLowerCase()]
  return (Array.isArray(value) ? value[0] : value) || null
}

function responseDataToBase64(data: unknown): string | undefined {
  if (typeof data === 'string') return data || undefined
  if (data instanceof ArrayBuffer) return toBase64(new Uint8Array(data))
  if (ArrayBuffer.isView(data)) return toBase64(new Uint8Array(data.buffer, data.byteOffset, data.byteLength))
  return undefined
}

const isRecord = (value: unknown): value is Record<string, unknown> => value !== null && typeof value === 'object'

function shapeNativeResponse(response: NativeHttpResponse, responseType: FetchRequest['responseType']): FetchResult {
  const { status = 0, headers = {}, data } = response
  const head = { status, contentType: headerValue(headers, 'Content-Type') ?? '' }
  if (status < 200 || status > 299) {
    const json = isRecord(data) ? data : undefined
    const text = typeof data === 'string' ? data.slice(0, 400) : undefined
    return { ok: false, ...head, error: `HTTP ${status}`, json, text }
  }
  if (responseType === 'arrayBuffer') {
    const base64 = responseDataToBase64(data) ?? (isRecord(data) ? responseDataToBase64(data.data) : undefined)
    if (!base64) return { ok: false, ...head, error: 'пустой файл' }
    if (Math.floor((base64.length * 3) / 4) > MAX_FETCH_BYTES)
      return { ok: false, ...head, error: 'response too large' }
    return { ok: true, ...head, base64 }
  }
  if (responseType === 'text') {
    const text = typeof data === 'string' ? data : data === undefined ? '' : JSON.stringify(data)
    return text.length > MAX_FETCH_BYTES
      ? { ok: false, ...head, error: 'response too large' }
      : { ok: true, ...head, text }
  }
  return { ok: true, ...head, json: data }
}

/**
 * A GET through the Android app, which checks every redirect before it is followed. The app hands a file over whole:
 * whoever wants to hear how large it is hears it before, and may throw.
 */
export async function nativeHttpFetch(
  { url, responseType }: FetchRequest,
  onProgress?: FetchProgress,
): Promise<FetchResult> {
  const http = nativeHttp()
  if (!http) throw new Error('native HTTP client unavailable')
  if (onProgress) {
    const question = { url, connectTimeout: 10_000, readTimeout: 10_000, disableRedirects: true }
    const answer = await http.request({ ...question, method: 'HEAD' }).catch(() => undefined)
    const length = answer?.status === 200 ? Number(headerValue(answer.headers ?? {}, 'Content-Length')) : 0
    onProgress(0, length || null)
    onProgress(0, null) // how much of it has come stays unknown
  }
  for (let next = url, redirects = 0; ; redirects++) {
    const response = await http.request({
      url: next,
      method: 'GET',
      responseType: responseType === 'arrayBuffer' ? 'arraybuffer' : responseType === 'text' ? 'text' : 'json',
      connectTimeout: 25_000,
      readTimeout: 180_000,
      disableRedirects: true,
    })
    const { status = 0, headers = {} } = response
    const decision = redirectDecision(next, status, headerValue(headers, 'Location'))
    if (decision === 'done') return shapeNativeResponse(response, responseType)
    if (decision === 'deny') return { ok: false, status, error: 'URL not allowed' }
    if (redirects === maxFetchRedirects()) return { ok: false, status, error: 'слишком много перенаправлений' }
    next = decision
  }
}
