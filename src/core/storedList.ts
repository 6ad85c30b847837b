import { keepItem, keepItemAnyway } from '@/core/keptStorage'
import { parseItem, writeItem } from '@/core/storedItem'

/** The texts stored under the key; none when it is missing or damaged. */
export function readStoredList(key: string): string[] {
  const stored = parseItem(key)
  return Array.isArray(stored) ? stored.filter((entry) => typeof entry === 'string') : []
}

/** For lists that the program can do without: a storage that refuses keeps the former one. */
export const writeStoredList = (key: string, list: readonly string[]): void => void writeItem(key, JSON.stringify(list))

/** The same for what the user did himself, which must outlive a crash. */
export function keepStoredList(key: string, list: readonly string[]): void {
  if (list.length > 0) keepItemAnyway(key, JSON.stringify(list))
  else keepItem(key, null)
}
