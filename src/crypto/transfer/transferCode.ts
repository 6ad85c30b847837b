import { fromBase64Url, toBase64Url } from '@/core/bytes'

const TRANSFER_CODE_PREFIX = 'tremzorchat-transfer:v1:'
const SESSION_ID = /^[0-9a-f]{16,64}$/i

/** What the new device shows to the old one. The key order is that of the code. */
export interface TransferCodePayload {
  /** Names the receive session. */
  id: string
  /** The new device's public key for this transfer. */
  k: string
  /** Its fingerprint, where encryption is ready. */
  fp?: string
}

export const encodeTransferCode = (payload: TransferCodePayload): string =>
  TRANSFER_CODE_PREFIX + toBase64Url(new TextEncoder().encode(JSON.stringify(payload)))

/** Finds the code in a text that may break it over lines and have words around it. */
export function parseTransferCode(text: string): TransferCodePayload | null {
  const start = text.indexOf(TRANSFER_CODE_PREFIX)
  if (start < 0) return null
  const rest = text.slice(start + TRANSFER_CODE_PREFIX.length).replace(/\s/g, '')
  const code = /^[\w-]*/.exec(rest)![0]
  try {
    // Words right after the code read as more of it: a last lone character decodes to nothing, the rest is cut off.
    const decoded = new TextDecoder().decode(fromBase64Url(code.length % 4 === 1 ? code.slice(0, -1) : code))
    const { id, k, fp } = JSON.parse(decoded.slice(0, decoded.indexOf('}') + 1)) as Record<string, unknown>
    if (typeof id !== 'string' || !SESSION_ID.test(id) || typeof k !== 'string') return null
    return { id, k, ...(typeof fp === 'string' && { fp }) }
  } catch {
    return null
  }
}
