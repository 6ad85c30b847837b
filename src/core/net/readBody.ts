import { concatBytes, type Bytes } from '@/core/bytes'
import { MAX_FETCH_BYTES } from '@/core/net/fetchPolicy'

/** Bytes received so far, and all that will come where that is known. */
export type FetchProgress = (received: number, total: number | null) => void

const PROGRESS_INTERVAL_MS = 100

/** The length that the body will have once read: a compressed one says nothing about it. */
function expectedLength({ headers }: Response): number | null {
  const encoding = headers.get('content-encoding')?.trim().toLowerCase()
  const length = Number(headers.get('content-length') ?? NaN)
  return (!encoding || encoding === 'identity') && Number.isSafeInteger(length) && length > 0 ? length : null
}

/** Reads a body; null as soon as it is over the cap. The caller reports the completion itself. */
export async function readBodyLimited(response: Response, onProgress?: FetchProgress): Promise<Bytes | null> {
  const total = expectedLength(response)
  try {
    onProgress?.(0, total)
  } catch (error) {
    await response.body?.cancel().catch(() => {}) // whoever asked doesn't want that much
    throw error
  }
  if (!response.body) {
    const bytes = new Uint8Array(await response.arrayBuffer())
    return bytes.length > MAX_FETCH_BYTES ? null : bytes
  }
  const reader = response.body.getReader()
  const chunks: Uint8Array[] = []
  let received = 0
  let reportedAt = -Infinity
  for (;;) {
    const { done, value } = await reader.read()
    if (done) return concatBytes(...chunks)
    received += value.length
    if (received > MAX_FETCH_BYTES) {
      await reader.cancel().catch(() => {})
      return null
    }
    chunks.push(value)
    const now = performance.now()
    if (now - reportedAt < PROGRESS_INTERVAL_MS) continue
    reportedAt = now
    onProgress?.(received, total !== null && received <= total ? total : null)
  }
}
