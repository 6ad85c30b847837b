import { keepItem } from '@/core/keptStorage'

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

/** The same for what the user did himself, which must outlive a crash. */
export function keepStoredList(key: string, list: readonly string[]): void {
  try {
    keepItem(key, list.length > 0 ? JSON.stringify(list) : null)
  } catch {
    // full or blocked storage
  }
}
