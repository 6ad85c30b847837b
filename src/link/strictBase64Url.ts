import { type Bytes, fromBase64Url, toBase64Url } from '@/core/bytes'

/** The bytes of a text in its one valid form; throws for any other, and for more than `limit` bytes. */
export function decodeBase64UrlStrict(text: string, limit: number): Bytes {
  if (/^[A-Za-z0-9_-]+$/.test(text) && text.length <= Math.ceil((limit * 4) / 3) && text.length % 4 !== 1) {
    const bytes = fromBase64Url(text)
    if (bytes.length <= limit && toBase64Url(bytes) === text) return bytes
  }
  throw new Error('Invalid encoding')
}

/** The text of UTF-8 bytes; throws for what is none. */
export const decodeUtf8Strict = (bytes: BufferSource): string =>
  new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
