import { vi } from 'vitest'
import type { Bytes } from '@/core/bytes'
import type * as Primitives from '@/crypto/ratchet/primitives'

/*
 * In place of the ratchet's primitives: chains only count their keys up, and ciphers do nothing. What was sealed with
 * another key is refused by its MAC all the same.
 */

const real = await vi.importActual<typeof Primitives>('@/crypto/ratchet/primitives')

/** The two secrets that a chain derives are counted in different places. */
function countedUp(key: Bytes, which: number): Bytes {
  const next = key.slice()
  const count = new DataView(next.buffer)
  count.setUint32(which * 4, count.getUint32(which * 4) + 1)
  return next
}

export const { hkdf, equalBytes, checkTruncatedMac } = real
export const hmacSha256: typeof real.hmacSha256 = (key, data) =>
  data.length === 1 ? countedUp(key, data[0]!) : real.hmacSha256(key, data)
export const aesCbcEncrypt: typeof real.aesCbcEncrypt = async (_key, plaintext) => plaintext
export const aesCbcDecrypt: typeof real.aesCbcDecrypt = async (_key, ciphertext) => ciphertext
