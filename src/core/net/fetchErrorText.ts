import { plainText } from '@/core/log/serializeLogData'

const REASONS: [RegExp, string][] = [
  [/URL not allowed/i, 'URL not allowed'],
  [/response too large/i, 'response too large'],
  [/timeout|timed out|aborted|aborterror|время ожидания/i, 'Request timeout'],
  [/\b(ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ERR_[A-Z_]{2,48})\b/, 'Network error $1'],
  [/failed to fetch|networkerror|load failed|cors/i, 'Network request failed (network or CORS)'],
  [/certificate|\b(?:TLS|SSL)\b/i, 'TLS connection failed'],
  [/base64|invalid character/i, 'Invalid binary transport response'],
]

/** A short reason for a failed fetch that names no address and no file. */
export function fetchErrorText(error: unknown): string {
  const message = error instanceof Error ? error.message : plainText(error)
  for (const [pattern, reason] of REASONS) {
    const match = pattern.exec(message)
    if (match) return reason.replace('$1', match[1] ?? '')
  }
  const name = error instanceof Error && /^[a-z]{1,32}$/i.test(error.name) && error.name.endsWith('Error')
  return `${name ? error.name : 'Error'}: transport unavailable`
}
