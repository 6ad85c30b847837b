import { fromBase64, toHex } from '@/core/bytes'

/** Published keys carry this type byte before their 32 bytes; older clients leave it out. */
const KEY_TYPE = 5

function keyCore(key: Uint8Array): Uint8Array | null {
  if (key.length === 32) return key
  return key.length === 33 && key[0] === KEY_TYPE ? key.subarray(1) : null
}

/** The form in which fingerprints are stored and compared: 64 lower-case digits. */
export function fingerprintOfIdentityKey(key: Uint8Array): string | null {
  const core = keyCore(key)
  return core && toHex(core)
}

/** The stored form of a fingerprint as people read it. */
export const plainFingerprint = (shown: string): string => shown.replace(/\s/g, '').toLowerCase()

/** The form that people compare: upper-case digits in groups of eight. Empty for a key that can't be decoded. */
export function fingerprintFromPubB64(publicKey: string): string {
  try {
    const key = fromBase64(publicKey)
    const digits = toHex(keyCore(key) ?? key).toUpperCase()
    return digits.match(/.{1,8}/g)?.join(' ') ?? ''
  } catch {
    return ''
  }
}
