import { parseJson } from '@/core/json'
import { isAllowedFetchUrl, MAX_FETCH_BYTES } from '@/core/net/fetchPolicy'
import { readBodyLimited, type FetchProgress } from '@/core/net/readBody'
import { whileBytesArrive } from '@/core/net/whileBytesArrive'
import type { FetchRequest, FetchResult } from '@/core/platform/bridgeTypes'

async function failedResult(response: Response, head: Pick<FetchResult, 'status' | 'contentType'>) {
  const body = await readBodyLimited(response).catch(() => null)
  const text = new TextDecoder().decode(body ?? undefined)
  const error = `HTTP ${response.status}${text && `: ${text.slice(0, 180)}`}`
  return { ok: false, ...head, error, json: parseJson(text), text: text.slice(0, 400) }
}

/** One GET by the page itself. Throws what the page's fetch throws, and on a body that should be JSON and isn't. */
export async function browserFetch(
  { url, responseType }: FetchRequest,
  signal: AbortSignal,
  onProgress?: FetchProgress,
): Promise<FetchResult> {
  const response = await fetch(url, { signal })
  const head = { status: response.status, contentType: response.headers.get('content-type') ?? '' }
  const refuse = async (error: string) => {
    await response.body?.cancel().catch(() => {})
    return { ok: false, ...head, error }
  }
  // The browser follows redirects by itself and only tells where it ended.
  if (response.redirected && !isAllowedFetchUrl(response.url)) return refuse('URL not allowed')
  if (Number(response.headers.get('content-length')) > MAX_FETCH_BYTES) return refuse('response too large')
  if (!response.ok) return failedResult(response, head)

  const body = await readBodyLimited(response, onProgress)
  if (!body) return { ok: false, ...head, error: 'response too large' }
  if (responseType === 'arrayBuffer') return { ok: true, ...head, bytes: body }
  const text = new TextDecoder().decode(body)
  return responseType === 'text'
    ? { ok: true, ...head, text }
    : { ok: true, ...head, json: JSON.parse(text) as unknown }
}

export const browserFetchWithTimeout = (request: FetchRequest, onProgress?: FetchProgress): Promise<FetchResult> =>
  whileBytesArrive((signal, report) => browserFetch(request, signal, report), onProgress)
