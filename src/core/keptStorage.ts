import { decisionCopy } from '@/core/decisionCopy'
import { readItem, refusedItems, writeItem } from '@/core/storedItem'

/*
 * Items of local storage that somebody made here and would miss after a crash. They share one second copy, apart from
 * those that have their own. They are read as ever: once `decisionsRestored` has settled `readItem` has the newest.
 */

/** What was changed on this page is newer than any copy. */
const changed = new Set<string>()

function putBack(key: string, newValue: string | null): void {
  const oldValue = readItem(key)
  if (changed.has(key) || oldValue === newValue) return
  if (!writeItem(key, newValue) && newValue !== null) refusedItems.set(key, newValue)
  // Whoever has read the older one follows, as when another tab writes.
  window.dispatchEvent(new StorageEvent('storage', { key, oldValue, newValue, storageArea: localStorage }))
}

const copy = decisionCopy<Record<string, string | null>>(
  'tremzor.kept',
  (known = {}) =>
    Object.fromEntries([...new Set([...Object.keys(known), ...changed])].map((key) => [key, readItem(key)])),
  (items) => {
    for (const [key, text] of Object.entries(items)) putBack(key, text)
    return refusedItems.size === 0
  },
)

// Another tab has written since. What `putBack` tells isn't trusted, and comes from here.
if (typeof window !== 'undefined')
  window.addEventListener('storage', ({ key, isTrusted }) => isTrusted && key && refusedItems.delete(key))

function noteChange(key: string): void {
  changed.add(key)
  for (const [refused, text] of refusedItems) writeItem(refused, text) // there may be room by now
  copy.save(refusedItems.size === 0)
}

/** Null takes the item out. Answers whether local storage took it: otherwise the former one stays. */
export function keepItem(key: string, text: string | null): boolean {
  if (!writeItem(key, text)) return false
  noteChange(key)
  return true
}

/** For what nobody could make again: where local storage is full, it lies in memory and in the second copy. */
export function keepItemAnyway(key: string, text: string): void {
  if (!writeItem(key, text)) refusedItems.set(key, text)
  noteChange(key)
}
