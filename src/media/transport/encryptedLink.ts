/* XEP-0454: OMEMO Media Sharing */

import { fromHex, type Bytes, toHex } from '@/core/bytes'

/*
 * The link to an encrypted file: its web address with another scheme, and behind "#" the initialisation vector and the
 * key in hex. Who has the link can read the file: it is only sent inside encrypted messages.
 */

const SCHEME = /^aesgcm:\/\//i
const IV_BYTES = 12
const KEY_BYTES = 32

export interface EncryptedFileKey {
  iv: Bytes
  key: Bytes
}

export interface EncryptedLink extends EncryptedFileKey {
  httpsUrl: string
}

export const isAesgcmUrl = (url: string | null | undefined): boolean => SCHEME.test((url ?? '').trim())

export function buildAesgcmUrl(url: string, { iv, key }: EncryptedFileKey): string {
  if (iv.length !== IV_BYTES) throw new Error('IV must be 12 bytes')
  if (key.length !== KEY_BYTES) throw new Error('Key must be 32 bytes')
  const address = url
    .trim()
    .replace(/^https?:\/\//i, 'aesgcm://')
    .split('#', 1)[0]!
  return `${address}#${toHex(iv)}${toHex(key)}`
}

/** Undefined for what is no encrypted link, and for one without a whole key. */
export function parseAesgcmUrl(link: string): EncryptedLink | undefined {
  const text = link.trim()
  const hash = text.indexOf('#')
  if (!isAesgcmUrl(text) || hash < 0) return undefined
  const digits = text.slice(hash + 1).replace(/[^0-9a-f]/gi, '')
  if (digits.length < (IV_BYTES + KEY_BYTES) * 2) return undefined
  return {
    httpsUrl: text.slice(0, hash).replace(SCHEME, 'https://'),
    iv: fromHex(digits.slice(0, IV_BYTES * 2)),
    key: fromHex(digits.slice(IV_BYTES * 2, (IV_BYTES + KEY_BYTES) * 2)),
  }
}

/** The link as the web address that it stands for. */
export const asWebUrl = (url: string): string => url.trim().replace(SCHEME, 'https://')

const TYPES: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
  webm: 'video/webm',
  mp4: 'video/mp4',
  ogg: 'audio/ogg',
  mp3: 'audio/mpeg',
}

/** The type of a file that declares none, by the ending of its address. */
export function mimeFromExtension(url: string): string | undefined {
  const extension = /\.([a-z0-9]+)$/.exec(url.toLowerCase().split('?', 1)[0]!)?.[1] ?? ''
  return Object.hasOwn(TYPES, extension) ? TYPES[extension] : undefined
}
