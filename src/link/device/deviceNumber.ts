import type { Bytes } from '@/core/bytes'

/** So many random bytes. */
export type RandomSource = (length: number) => Bytes
export const randomBytes: RandomSource = (length) => crypto.getRandomValues(new Uint8Array(length))

/** The nine digits that a person typed, in whatever groups; null for anything else. */
export function normalizeDeviceNumber(text: string): string | null {
  const digits = text.replaceAll(/[\s-]/g, '')
  return /^[0-9]{9}$/.test(digits) ? digits : null
}

/** What somebody pastes may have words and a time around the number. */
export const withoutWords = (text: string): string =>
  /(?<![0-9])(?:[0-9]{3}[\s-]?){2}[0-9]{3}(?![0-9])/.exec(text)?.[0] ?? text

/** In three groups, as people read it aloud. */
export const formatDeviceNumber = (text: string): string =>
  normalizeDeviceNumber(text)?.replace(/^(...)(...)/, '$1 $2 ') ?? text

/** Whether a device can have this number. */
export const isLinkDeviceNumber = (text: unknown): text is string =>
  typeof text === 'string' && /^[0-9]{9}$/.test(text) && text !== '000000000'

/** A number as texts and packets have it. */
export const padDeviceNumber = (id: number): string => String(id).padStart(9, '0')

/** Never begins with 0, so that nobody drops the first digit when he copies it. */
export function randomDigits(length: number, random = randomBytes): string {
  const bytes = random(length)
  const digits = Array.from(bytes, (byte) => byte % 10)
  if (digits[0] === 0) digits[0] = 1 + (bytes[0]! % 9)
  return digits.join('')
}

export const newDeviceNumber = (random?: RandomSource): string => randomDigits(9, random)
