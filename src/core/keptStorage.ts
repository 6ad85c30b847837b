import { decisionCopy } from '@/core/decisionCopy'
import { holdItem, readItem, storeHeldItems, writeItem } from '@/core/storedItem'

/*
 * Items of local storage that somebody made here and would miss after a crash. They share one second copy, apart from
 * those that have their own. They are read as ever: once `decisionsRestored` has settled `readItem` has the newest.
 */

/** What was changed on this page is newer than any copy. */
const changed = new Set<string>()

function putBack(key: string, newValue: string | null): void {
  const oldValue = readItem(key)
  if (changed.has(key) || oldValue === newValue) return
  holdItem(key, newValue)
  // Whoever has read the older one follows, as when another tab writes.
  window.dispatchEvent(new StorageEvent('storage', { key, oldValue, newValue, storageArea: localStorage }))
}

const copy = decisionCopy<Record<string, string | null>>(
  'tremzor.kept',
  (known = {}) =>
    Object.fromEntries([...new Set([...Object.keys(known), ...changed])].map((key) => [key, readItem(key)])),
  (items) => {
    for (const [key, text] of Object.entries(items)) putBack(key, text)
    return storeHeldItems()
  },
)

function noteChange(key: string): void {
  changed.add(key)
  copy.save(storeHeldItems())
}

/** Null takes the item out. Answers whether local storage took it: otherwise the former one stays. */
export function keepItem(key: string, text: string | null): boolean {
  if (!writeItem(key, text)) return false
  noteChange(key)
  return true
}

/** For what nobody could make again: where local storage is full, it lies in memory and in the second copy. */
export function keepItemAnyway(key: string, text: string): void {
  holdItem(key, text)
  noteChange(key)
}
