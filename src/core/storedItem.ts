import { parseJson } from '@/core/json'

/*
 * Local storage for what the program can do without: a browser may refuse it, and it may be full. What the user would
 * miss after a crash goes through `keepItem`.
 */

/** What a full storage refused and must hold all the same: `keepItemAnyway` puts it here. */
export const refusedItems = new Map<string, string>()

/** The item's text; null when there is none. */
export function readItem(key: string): string | null {
  try {
    return refusedItems.get(key) ?? localStorage.getItem(key)
  } catch {
    return null
  }
}

/** What the item's text says; undefined when there is none, or it is damaged. */
export const parseItem = (key: string): unknown => parseJson(readItem(key) ?? '')

/** Null takes the item out. Answers whether that worked: otherwise the former one stays. */
export function writeItem(key: string, text: string | null): boolean {
  try {
    if (text === null) localStorage.removeItem(key)
    else localStorage.setItem(key, text)
    refusedItems.delete(key)
    return true
  } catch {
    return false
  }
}
