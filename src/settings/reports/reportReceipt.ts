import { recordOf } from '@/core/json'

const REPORT_REPLY_MAX_BYTES = 4096
const LONGEST_ID = 96

/** The whole answer, or null when it is too long or nobody waits any more. */
async function readReply(response: Response, signal: AbortSignal): Promise<string | null> {
  if (!response.body) {
    const text = await response.text()
    return new TextEncoder().encode(text).length > REPORT_REPLY_MAX_BYTES ? null : text
  }
  const reader = response.body.getReader()
  const cancel = () => void reader.cancel().catch(() => {})
  if (signal.aborted) {
    cancel()
    return null
  }
  signal.addEventListener('abort', cancel)
  try {
    const decoder = new TextDecoder()
    let text = ''
    let size = 0
    for (;;) {
      const { done, value } = await reader.read()
      if (signal.aborted) return null
      if (done) return text + decoder.decode()
      size += value.length
      if (size > REPORT_REPLY_MAX_BYTES) {
        cancel()
        return null
      }
      text += decoder.decode(value, { stream: true })
    }
  } finally {
    signal.removeEventListener('abort', cancel)
  }
}

/** Whether the service confirms that it has the report of that kind. Rejects for a reply that isn't JSON. */
export async function verifyReportReceipt(response: Response, signal: AbortSignal, kind: string): Promise<boolean> {
  const text = await readReply(response, signal)
  if (text === null) return false
  const { ok, id } = recordOf(JSON.parse(text))
  if (ok !== true || typeof id !== 'string' || id.length > LONGEST_ID || !id.startsWith(`${kind}-`)) return false
  return /^\d{6}-[a-z\d]{6}$/.test(id.slice(kind.length + 1))
}
