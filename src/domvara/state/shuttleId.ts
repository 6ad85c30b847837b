/**
 * Makes a new id: a random UUID, or the time and a random number in base 36 where `randomUUID` is
 * missing.
 */
export function newShuttleId(): string {
  if (typeof crypto !== 'undefined' && 'randomUUID' in crypto) return crypto.randomUUID()
  return `${Date.now().toString(36)}-${Math.floor(Math.random() * (2 ** 32 - 1)).toString(36)}`
}
