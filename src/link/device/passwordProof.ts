import { fromHex, toHex, type Bytes } from '@/core/bytes'
import { randomBytes, randomDigits, type RandomSource } from '@/link/device/deviceNumber'
import { isLinkPin, MIN_PIN_ITERATIONS, parsePinHash } from '@/link/device/pinHash'

/*
 * The computer password never travels. The computer sends how its hash was made, with a fresh nonce; whoever wants in
 * makes the same hash of what he typed and signs the nonce with it.
 */

const PIN_HASH_ITERATIONS = 150_000
const SALT_BYTES = 16
const NONCE_BYTES = 16

const HEX_16_BYTES = /^[0-9a-f]{32}$/

export const newComputerPassword = (random?: RandomSource): string => randomDigits(8, random)

export const newLinkNonce = (random = randomBytes): string => toHex(random(NONCE_BYTES))

async function deriveKey(pin: string, salt: Bytes, iterations: number): Promise<Bytes> {
  const secret = await crypto.subtle.importKey('raw', new TextEncoder().encode(pin), 'PBKDF2', false, ['deriveBits'])
  return new Uint8Array(
    await crypto.subtle.deriveBits({ name: 'PBKDF2', hash: 'SHA-256', salt, iterations }, secret, 256),
  )
}

async function sign(key: Bytes, nonce: string): Promise<string> {
  const signer = await crypto.subtle.importKey('raw', key, { name: 'HMAC', hash: 'SHA-256' }, false, ['sign'])
  return toHex(new Uint8Array(await crypto.subtle.sign('HMAC', signer, fromHex(nonce))))
}

/** What this computer stores of a password; rejects for what is none. */
export async function hashLinkPin(pin: string, random = randomBytes): Promise<string> {
  if (!isLinkPin(pin)) throw new Error('PIN – от 6 до 12 цифр')
  const salt = random(SALT_BYTES)
  const hash = await deriveKey(pin, salt, PIN_HASH_ITERATIONS)
  return ['pbkdf2', PIN_HASH_ITERATIONS, toHex(salt), toHex(hash)].join('$')
}

/** Of whoever typed the password; null for what can't be one, or a challenge that no computer sends. */
export async function linkPinProof(pin: string, iter: number, salt: string, nonce: string): Promise<string | null> {
  if (!isLinkPin(pin) || !(iter >= MIN_PIN_ITERATIONS) || !HEX_16_BYTES.test(salt) || !HEX_16_BYTES.test(nonce))
    return null
  return sign(await deriveKey(pin, fromHex(salt), iter), nonce)
}

/** Of the computer, from the hash that it stores: what the right password's proof must equal. */
export async function pinHashProof(stored: string, nonce: string): Promise<string | null> {
  const parsed = parsePinHash(stored)
  return parsed && HEX_16_BYTES.test(nonce) ? sign(fromHex(parsed.hash), nonce) : null
}

/** Takes as long wherever the texts differ. */
export function constantTimeEqual(a: string, b: string): boolean {
  let difference = a.length ^ b.length
  for (let at = 0; at < Math.max(a.length, b.length); at++)
    difference |= (a.charCodeAt(at) || 0) ^ (b.charCodeAt(at) || 0)
  return difference === 0
}
