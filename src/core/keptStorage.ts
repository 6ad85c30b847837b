import { decisionCopy } from '@/core/decisionCopy'
import { writeItem } from '@/core/storedItem'

/*
 * Items of local storage that somebody made here and would miss after a crash. They share one second copy, apart from
 * those that have their own. Local storage is read as ever: once `decisionsRestored` has settled it has the newest.
 */

/** What was changed on this page is newer than any copy. */
const changed = new Set<string>()

function putBack(key: string, newValue: string | null): void {
  const oldValue = localStorage.getItem(key)
  if (changed.has(key) || oldValue === newValue) return
  if (newValue === null) localStorage.removeItem(key)
  else localStorage.setItem(key, newValue)
  // Whoever has read the older one follows, as when another tab writes.
  window.dispatchEvent(new StorageEvent('storage', { key, oldValue, newValue, storageArea: localStorage }))
}

const copy = decisionCopy<Record<string, string | null>>(
  'tremzor.kept',
  (known = {}) =>
    Object.fromEntries(
      [...new Set([...Object.keys(known), ...changed])].map((key) => [key, localStorage.getItem(key)]),
    ),
  (items) => {
    for (const [key, text] of Object.entries(items)) putBack(key, text)
    return true
  },
)

/** Null takes the item out. Answers whether local storage took it: otherwise the former one stays. */
export function keepItem(key: string, text: string | null): boolean {
  if (!writeItem(key, text)) return false
  changed.add(key)
  copy.save(true)
  return true
}
