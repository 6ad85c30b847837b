/** What a caught value says. */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error))

/** The same for the user: the session reports a missing line in English. */
export function failureText(error: unknown): string {
  const text = errorText(error)
  return text === 'Not connected' ? 'Нет соединения с сервером' : text
}
