/** A fresh id: the prefix, the time and seven random characters. */
export function makeId(prefix = 'tc'): string {
  let tail = ''
  for (const byte of crypto.getRandomValues(new Uint8Array(7))) tail += (byte % 36).toString(36)
  return prefix + Date.now().toString(36) + tail
}

/** What a native notification's button said to a call. */
export function normalizeInviteAnswer(value: unknown): 'accept' | 'decline' | 'none' {
  return value === 'accept' || value === 'decline' ? value : 'none'
}

/** Name of the chat with oneself. */
export const SAVED_MESSAGES_NAME = 'Избранное'
