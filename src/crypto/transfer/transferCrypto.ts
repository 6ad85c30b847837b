import { type Bytes, concatBytes, fromBase64Url, toBase64Url, toHex } from '@/core/bytes'

const CURVE = { name: 'ECDH', namedCurve: 'P-256' }
const KEY_CONTEXT = 'tremzorchat-history-transfer'
const IV_BYTES = 12

/** Made anew for each transfer; the private key never leaves the page. */
export const generateTransferKeyPair = (): Promise<CryptoKeyPair> =>
  crypto.subtle.generateKey(CURVE, false, ['deriveBits'])

export const exportTransferPublicKey = async (key: CryptoKey): Promise<string> =>
  toBase64Url(new Uint8Array(await crypto.subtle.exportKey('raw', key)))

export const importTransferPublicKey = (text: string): Promise<CryptoKey> =>
  crypto.subtle.importKey('raw', fromBase64Url(text), CURVE, true, [])

/** An encryption key, derived from a secret that may serve other purposes too. */
export async function deriveSealKey(secret: BufferSource, salt: string, purpose: string): Promise<CryptoKey> {
  const material = await crypto.subtle.importKey('raw', secret, 'HKDF', false, ['deriveKey'])
  const text = new TextEncoder()
  const derivation = { name: 'HKDF', hash: 'SHA-256', salt: text.encode(salt), info: text.encode(purpose) }
  return crypto.subtle.deriveKey(derivation, material, { name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
}

/** The archive's key, the same for both sides of one session. */
export async function deriveTransferKey(own: CryptoKey, other: CryptoKey, sessionId: string): Promise<CryptoKey> {
  const secret = await crypto.subtle.deriveBits({ name: 'ECDH', public: other }, own, 256)
  return deriveSealKey(secret, sessionId, KEY_CONTEXT)
}

/** The IV, then the encrypted bytes with their tag. */
export async function sealTransferArchive(key: CryptoKey, bytes: Bytes): Promise<Bytes> {
  const iv = crypto.getRandomValues(new Uint8Array(IV_BYTES))
  return concatBytes(iv, new Uint8Array(await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, bytes)))
}

export async function openTransferArchive(key: CryptoKey, sealed: Bytes): Promise<Bytes> {
  const algorithm = { name: 'AES-GCM', iv: sealed.subarray(0, IV_BYTES) }
  return new Uint8Array(await crypto.subtle.decrypt(algorithm, key, sealed.subarray(IV_BYTES)))
}

export const sha256Hex = async (bytes: Bytes): Promise<string> =>
  toHex(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)))
