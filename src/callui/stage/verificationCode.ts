import { sha256 } from '@noble/hashes/sha2.js'

/** SHA-256, at once: the browser's own answers later. */
const sha256Bytes = (bytes: Uint8Array): Uint8Array => sha256(bytes)

/**
 * Six digits of both ends of the connection. Two people who read the same ones to each other have nobody between them.
 */
export function callVerificationCode(local: string, remote: string): string {
  const ends = [local, remote].toSorted((a, b) => (a < b ? -1 : Number(a > b)))
  const digest = sha256Bytes(new TextEncoder().encode(ends.join('|')))
  const number = new DataView(digest.buffer, digest.byteOffset).getUint32(0)
  return String(number % 1_000_000)
    .padStart(6, '0')
    .replace(/(?=...$)/, ' ')
}
