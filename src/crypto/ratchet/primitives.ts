import { hkdf as deriveBytes } from '@noble/hashes/hkdf.js'
import { hmac } from '@noble/hashes/hmac.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { fromBinaryString, type Bytes } from '@/core/bytes'

/** The browser's own takes 30 times as long for so few bytes, and a message that no session opens needs 300,000 of these. */
export const hmacSha256 = (key: Bytes, data: Bytes): Bytes => hmac(sha256, key, data)

export async function aesCbcEncrypt(key: Bytes, plaintext: Bytes, iv: Bytes): Promise<Bytes> {
  const aes = await crypto.subtle.importKey('raw', key, 'AES-CBC', false, ['encrypt'])
  return new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-CBC', iv }, aes, plaintext))
}

export async function aesCbcDecrypt(key: Bytes, ciphertext: Bytes, iv: Bytes): Promise<Bytes> {
  const aes = await crypto.subtle.importKey('raw', key, 'AES-CBC', false, ['decrypt'])
  return new Uint8Array(await crypto.subtle.decrypt({ name: 'AES-CBC', iv }, aes, ciphertext))
}

/** Three derived keys of 32 bytes each. */
export function hkdf(secret: Bytes, salt: Bytes, info: string): [Bytes, Bytes, Bytes] {
  if (salt.length !== 32) throw new Error('Got salt of incorrect length')
  const derived = deriveBytes(sha256, secret, salt, fromBinaryString(info), 3 * 32)
  return [derived.slice(0, 32), derived.slice(32, 64), derived.slice(64)]
}

/** Compares without an early exit, so that the time taken tells nothing. */
export function equalBytes(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false
  let difference = 0
  for (let i = 0; i < a.length; i++) difference |= a[i]! ^ b[i]!
  return difference === 0
}

export function checkTruncatedMac(data: Bytes, key: Bytes, mac: Bytes, length: number): void {
  const computed = hmacSha256(key, data)
  if (mac.length !== length || computed.length < length) throw new Error('Bad MAC length')
  if (!equalBytes(mac, computed.subarray(0, length))) throw new Error('Bad MAC')
}
