/** Digits and small letters that nobody can guess. */
export function randomText(length: number): string {
  const bytes = crypto.getRandomValues(new Uint8Array(length))
  return Array.from(bytes, (byte) => (byte % 36).toString(36)).join('')
}

/** A fresh id: the prefix, the time and some random characters. */
export const makeId = (prefix = 'tc', randomLength = 7): string =>
  prefix + Date.now().toString(36) + randomText(randomLength)

/** Whether one of our programs wrote the text, or invited into a cabin. They tell how far their users have read. */
export const isOurTextId = (id: string): boolean => /^(?:m|rinv)[\da-z]{15}$/.test(id)

/** What a native notification's button said to a call. */
export function normalizeInviteAnswer(value: unknown): 'accept' | 'decline' | 'none' {
  return value === 'accept' || value === 'decline' ? value : 'none'
}

/** Name of the chat with oneself. */
export const SAVED_MESSAGES_NAME = 'Избранное'
