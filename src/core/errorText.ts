/** What a caught value says. */
export const errorText = (error: unknown): string => (error instanceof Error ? error.message : String(error))

const LINE_FAILURES = new Map([
  ['Not connected', 'Нет соединения с сервером'],
  ['Upload network error', 'Связь оборвалась при загрузке'],
])

/** The same for the user: the line reports its failures in English. */
export function userErrorText(error: unknown): string {
  const text = errorText(error)
  return LINE_FAILURES.get(text) ?? text
}
