import { decisionCopy } from '@/core/decisionCopy'
import { announceItem, holdItem, isHeldItem, readItem, storeHeldItems, writeItem } from '@/core/storedItem'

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
  announceItem(key, oldValue, newValue)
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

/**
 * Null takes the item out. False when local storage has no room for it: then the former one stays. What lies in memory
 * already, as after a crash with a full storage, changes there.
 */
export function keepItem(key: string, text: string | null): boolean {
  if (text !== null && isHeldItem(key)) holdItem(key, text)
  else if (!writeItem(key, text)) return false
  noteChange(key)
  return true
}

/** For what nobody could make again: where local storage is full, it lies in memory and in the second copy. */
export function keepItemAnyway(key: string, text: string): void {
  holdItem(key, text)
  noteChange(key)
}
