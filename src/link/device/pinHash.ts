/** The computer password as people type it. Screens call it "PIN". */
export const isLinkPin = (text: string): boolean => /^[0-9]{6,12}$/.test(text)

interface PinHash {
  iter: number
  salt: string
  hash: string
}

export const MIN_PIN_ITERATIONS = 10_000

/** Reads a stored hash: "pbkdf2$iterations$salt$hash", the last two in hex. */
export function parsePinHash(text: string): PinHash | null {
  const [name, iterations = '', salt = '', hash = ''] = text.split('$')
  const iter = /^[0-9]+$/.test(iterations) ? Number(iterations) : 0
  const valid =
    name === 'pbkdf2' &&
    Number.isSafeInteger(iter) &&
    iter >= MIN_PIN_ITERATIONS &&
    /^[0-9a-f]{32}$/.test(salt) &&
    /^[0-9a-f]{64}$/.test(hash)
  return valid ? { iter, salt, hash } : null
}
