import { parseJson } from '@/core/json'

/*
 * Local storage for what the program can do without: a browser may refuse it, and it may be full. What the user would
 * miss after a crash goes through `keepItem`.
 */

/** By key: what a full storage refused, and `holdItem` holds. */
const refused = new Map<string, string>()
// Another tab has written since. An event that this page made itself isn't trusted.
if (typeof window !== 'undefined')
  window.addEventListener('storage', ({ key, isTrusted }) => isTrusted && key && refused.delete(key))

/** The item's text; null when there is none. */
export function readItem(key: string): string | null {
  try {
    return refused.get(key) ?? localStorage.getItem(key)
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
    refused.delete(key)
    return true
  } catch {
    return false
  }
}

/** The same for what must hold as long as the page is open: it lies in memory until there is room. */
export function holdItem(key: string, text: string | null): boolean {
  if (writeItem(key, text)) return true
  if (text !== null) refused.set(key, text)
  return false
}

/** Answers whether local storage has everything now. */
export function storeHeldItems(): boolean {
  for (const [key, text] of refused) writeItem(key, text)
  return refused.size === 0
}
