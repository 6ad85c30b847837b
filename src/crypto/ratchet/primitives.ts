import { fromBinaryString, type Bytes } from '@/core/bytes'

export async function hmacSha256(key: Bytes, data: Bytes): Promise<Bytes> {
  const hmac = await crypto.subtle.importKey('raw', key, { name: 'HMAC', hash: 'SHA-256' }, false, ['sign'])
  return new Uint8Array(await crypto.subtle.sign('HMAC', hmac, data))
}

export async function aesCbcEncrypt(key: Bytes, plaintext: Bytes, iv: Bytes): Promise<Bytes> {
  const aes = await crypto.subtle.importKey('raw', key, 'AES-CBC', false, ['encrypt'])
  return new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-CBC', iv }, aes, plaintext))
}

export async function aesCbcDecrypt(key: Bytes, ciphertext: Bytes, iv: Bytes): Promise<Bytes> {
  const aes = await crypto.subtle.importKey('raw', key, 'AES-CBC', false, ['decrypt'])
  return new Uint8Array(await crypto.subtle.decrypt({ name: 'AES-CBC', iv }, aes, ciphertext))
}

/** Three derived keys of 32 bytes each. */
export async function hkdf(secret: Bytes, salt: Bytes, info: string): Promise<[Bytes, Bytes, Bytes]> {
  if (salt.length !== 32) throw new Error('Got salt of incorrect length')
  const key = await crypto.subtle.importKey('raw', secret, 'HKDF', false, ['deriveBits'])
  const derived = await crypto.subtle.deriveBits(
    { name: 'HKDF', hash: 'SHA-256', salt, info: fromBinaryString(info) },
    key,
    3 * 256,
  )
  return [new Uint8Array(derived, 0, 32), new Uint8Array(derived, 32, 32), new Uint8Array(derived, 64, 32)]
}

/** Compares without an early exit, so that the time taken tells nothing. */
export function equalBytes(a: Uint8Array, b: Uint8Array): boolean {
  if (a.length !== b.length) return false
  let difference = 0
  for (let i = 0; i < a.length; i++) difference |= a[i]! ^ b[i]!
  return difference === 0
}

export async function checkTruncatedMac(data: Bytes, key: Bytes, mac: Bytes, length: number): Promise<void> {
  const computed = await hmacSha256(key, data)
  if (mac.length !== length || computed.length < length) throw new Error('Bad MAC length')
  if (!equalBytes(mac, computed.subarray(0, length))) throw new Error('Bad MAC')
}
