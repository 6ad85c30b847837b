/** Bytes with a buffer of their own, as the platform's cryptography wants them. */
export type Bytes = Uint8Array<ArrayBuffer>

const CHUNK = 0x8000 // more arguments than this can overflow the stack

/** One character per byte. */
export function toBinaryString(bytes: Uint8Array): string {
  let text = ''
  for (let at = 0; at < bytes.length; at += CHUNK) {
    // Spreading the bytes into the call takes three times as long.
    text += Reflect.apply(String.fromCharCode, undefined, bytes.subarray(at, at + CHUNK))
  }
  return text
}

export function fromBinaryString(text: string): Bytes {
  const bytes = new Uint8Array(text.length)
  for (let i = 0; i < text.length; i++) bytes[i] = text.charCodeAt(i)
  return bytes
}

/** Standard alphabet, padded, without line breaks. Newer browsers do it themselves, twenty times faster. */
export const toBase64 = (bytes: Uint8Array & { toBase64?: () => string }): string =>
  bytes.toBase64?.() ?? btoa(toBinaryString(bytes))

/** Ignores white space; throws on anything else outside the standard alphabet. */
export const fromBase64 = (text: string): Bytes =>
  (Uint8Array as { fromBase64?: (text: string) => Bytes }).fromBase64?.(text) ?? fromBinaryString(atob(text))

/** The alphabet for addresses and file names, without padding. */
export const toBase64Url = (bytes: Uint8Array): string =>
  toBase64(bytes).replaceAll('+', '-').replaceAll('/', '_').replaceAll('=', '')

export const fromBase64Url = (text: string): Bytes => fromBase64(text.replaceAll('-', '+').replaceAll('_', '/'))

export function concatBytes(...parts: Uint8Array[]): Bytes {
  const all = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let at = 0
  for (const part of parts) {
    all.set(part, at)
    at += part.length
  }
  return all
}

/** Two lower-case digits a byte. */
export const toHex = (bytes: Uint8Array): string =>
  Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')

/** Of an even number of hex digits, two a byte. */
export const fromHex = (digits: string): Bytes =>
  Uint8Array.from({ length: digits.length / 2 }, (_, index) => parseInt(digits.slice(index * 2, index * 2 + 2), 16))
