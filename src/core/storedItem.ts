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

/** Without a text: it isn't held any more. */
type TellHeld = (key: string, text?: string) => void
let tellOthers: TellHeld = () => {}

/** Whoever has read the older text follows, as when another tab writes. */
export const announceItem = (key: string, oldValue: string | null, newValue: string | null): void =>
  void window.dispatchEvent(new StorageEvent('storage', { key, oldValue, newValue, storageArea: localStorage }))

/**
 * Held items are known in all tabs, like stored ones: another tab's second copy would forget them. `tell` reaches the
 * others, which take it with `takeHeldItem`.
 */
export const shareHeldItems = (tell: TellHeld): void => void (tellOthers = tell)

/** What another tab holds, or held when it ended. */
export const takeHeldItem: TellHeld = (key, text) => {
  if (text === undefined) return void refused.delete(key)
  const before = readItem(key)
  refused.set(key, text)
  announceItem(key, before, text)
}

/** Whether it lies in memory since there was no room. */
export const isHeldItem = (key: string): boolean => refused.has(key)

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

/** Those that begin alike, held ones too. */
export const itemKeys = (prefix: string): string[] =>
  [...Object.keys(localStorage), ...refused.keys()].filter((key) => key.startsWith(prefix))

/** Null takes the item out. Answers whether that worked: otherwise the former one stays. */
export function writeItem(key: string, text: string | null): boolean {
  try {
    if (text === null) localStorage.removeItem(key)
    else localStorage.setItem(key, text)
    if (refused.delete(key)) tellOthers(key)
    return true
  } catch {
    return false
  }
}

/** The same for what must hold as long as the page is open: it lies in memory until there is room. */
export function holdItem(key: string, text: string | null): boolean {
  if (writeItem(key, text)) return true
  if (text === null) return false
  refused.set(key, text)
  tellOthers(key, text)
  return false
}

/** Answers whether local storage has everything now, or all that begins alike. */
export function storeHeldItems(prefix = ''): boolean {
  for (const [key, text] of refused) writeItem(key, text)
  return ![...refused.keys()].some((key) => key.startsWith(prefix))
}
