import { fromBase64, toBase64 } from '@/core/bytes'
import { parseJson } from '@/core/json'
import { sanitizeFileName } from '@/core/platform/safeFileName'
import { P2P_FILE_NS, P2P_CHUNK_BYTES, P2P_MAX_FILE_BYTES } from '@/media/transfer/transferLimits'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

/** What two devices say to each other about a transfer before, and beside, the direct connection. */
export type P2pFileSignal = { id: string } & (
  | { action: 'offer'; name: string; size: number; mime: string; chunkSize: number }
  | { action: 'accept' }
  | { action: 'decline' | 'cancel'; reason: string }
  | { action: 'rtc-offer' | 'rtc-answer'; sdp: string }
  | { action: 'rtc-ice'; candidate: RTCIceCandidateInit }
)

const MAX_REASON_LENGTH = 160
const MAX_MIME_LENGTH = 120
const MAX_BASE64_LENGTH = 48_000
const MAX_DECODED_LENGTH = 36_000
const SMALLEST_CHUNK = 4096
const LARGEST_CHUNK = 262_144

export const mimeOrDefault = (mime: string | undefined): string =>
  (mime || 'application/octet-stream').slice(0, MAX_MIME_LENGTH)

export const encodeBase64Utf8 = (text: string): string => toBase64(new TextEncoder().encode(text))

function decodeBase64Utf8(base64: string): string | undefined {
  if (base64.length > MAX_BASE64_LENGTH || !/^[a-z\d+/]+=*$/i.test(base64)) return undefined
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(fromBase64(base64))
    return text.length <= MAX_DECODED_LENGTH ? text : undefined
  } catch {
    return undefined
  }
}

const bodyOf = (signal: P2pFileSignal): string | undefined => {
  if (signal.action === 'rtc-ice') return JSON.stringify(signal.candidate)
  return 'sdp' in signal ? signal.sdp : undefined
}

export function buildP2pFileElement(signal: P2pFileSignal): Element {
  const attrs: Record<string, string> = { xmlns: P2P_FILE_NS, action: signal.action, id: signal.id }
  if (signal.action === 'offer') {
    const { name, size, mime, chunkSize } = signal
    Object.assign(attrs, { name, size: String(size), mime, chunk: String(chunkSize) })
  }
  if ('reason' in signal && signal.reason) attrs.reason = signal.reason.slice(0, MAX_REASON_LENGTH)
  const body = bodyOf(signal)
  return xml('p2p-file', attrs, ...(body === undefined ? [] : [xml('body', {}, encodeBase64Utf8(body))]))
}

/** A decimal number between the bounds. */
function wholeNumber(text: string, least: number, most: number): number | undefined {
  const number = /^\d+$/.test(text) ? Number(text) : NaN
  return number >= least && number <= most ? number : undefined
}

function parseCandidate(text: string): RTCIceCandidateInit | undefined {
  const candidate = parseJson(text) as RTCIceCandidateInit | null | undefined
  return typeof candidate?.candidate === 'string' ? candidate : undefined
}

/** None for anything that no honest device would send. */
export function parseP2pFileElement(element: Element): P2pFileSignal | undefined {
  const { action, id: rawId = '', ...attrs } = element.attrs
  const id = rawId.trim()
  if (!element.is('p2p-file', P2P_FILE_NS) || !/^[\w-]{8,48}$/.test(id)) return undefined
  switch (action) {
    case 'offer': {
      const size = wholeNumber(attrs.size ?? '', 1, P2P_MAX_FILE_BYTES)
      const chunkSize = wholeNumber(attrs.chunk ?? String(P2P_CHUNK_BYTES), SMALLEST_CHUNK, LARGEST_CHUNK)
      if (!size || !chunkSize) return undefined
      return { action, id, name: sanitizeFileName(attrs.name), size, mime: mimeOrDefault(attrs.mime), chunkSize }
    }
    case 'accept':
      return { action, id }
    case 'decline':
    case 'cancel':
      return { action, id, reason: (attrs.reason ?? '').slice(0, MAX_REASON_LENGTH) }
  }
  const body = decodeBase64Utf8((element.getChildText('body') ?? '').trim())
  if (!body) return undefined
  if (action === 'rtc-offer' || action === 'rtc-answer') return { action, id, sdp: body }
  const candidate = action === 'rtc-ice' ? parseCandidate(body) : undefined
  return candidate && { action: 'rtc-ice', id, candidate }
}
