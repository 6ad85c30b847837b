import { fromBase64, toBase64 } from '@/core/bytes'
import { recordOf } from '@/core/json'

/** The bytes of a text that is base64 in its one canonical spelling. */
function canonicalBytes(text: unknown): Uint8Array | undefined {
  try {
    const bytes = fromBase64(text as string)
    return toBase64(bytes) === text ? bytes : undefined
  } catch {
    return undefined
  }
}

/** Whether a stored key state's identity is whole: base64 of a private and a public Curve25519 key. */
export function isIdentityKeyPair(value: unknown): value is { pubKey: string; privKey: string } {
  const { pubKey, privKey } = recordOf(value)
  const publicKey = canonicalBytes(pubKey)
  if (!publicKey || canonicalBytes(privKey)?.length !== 32) return false
  return publicKey.length === 32 || (publicKey.length === 33 && publicKey[0] === 5)
}
