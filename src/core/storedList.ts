/** The texts stored under the key; none when it is missing or damaged. */
export function readStoredList(key: string): string[] {
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(key) ?? '[]')
    return Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string') : []
  } catch {
    return []
  }
}

/** For lists that the program can do without: a storage that refuses keeps the former one. */
export function writeStoredList(key: string, list: readonly string[]): void {
  try {
    localStorage.setItem(key, JSON.stringify(list))
  } catch {
    // full or blocked storage
  }
}
