import { recordOf } from '@/core/json'
import { type ObservableStore, parseStoredState } from '@/core/observableStore'

type Fields = Record<string, unknown>

/** Compares what came from JSON without writing it out anew: records hold pictures, too. */
function isSame(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (!one || !other || typeof one !== 'object' || typeof other !== 'object') return false
  const names = Object.keys(one)
  return (
    names.length === Object.keys(other).length &&
    names.every((name) => Object.hasOwn(other, name) && isSame((one as Fields)[name], (other as Fields)[name]))
  )
}

/** The fields in which two records differ, as the second one has them. */
export function changedFields(before: unknown, after: unknown): Fields {
  const [was, is] = [recordOf(before), recordOf(after)]
  const names = new Set([...Object.keys(was), ...Object.keys(is)])
  const changed = [...names].filter((name) => !isSame(was[name], is[name]))
  return Object.fromEntries(changed.map((name) => [name, is[name]]))
}

/**
 * Tells when another tab has changed a stored record. Records are written whole: unless this tab takes over what
 * was done there, its next write undoes it.
 */
export function followOtherTab(key: string, take: (before: Fields, after: Fields) => void): void {
  if (typeof window === 'undefined') return
  window.addEventListener('storage', (event) => {
    if (event.key !== key) return
    const after = parseStoredState(event.newValue)
    if (after) take(parseStoredState(event.oldValue) ?? {}, after)
  })
}

/**
 * Writes a store's record at every change. The answer takes over what a record holds already: written back, it would
 * undo what another tab has changed since.
 */
export function keepRecord<T>(
  store: ObservableStore<T>,
  write: (now: T, before: T) => void,
): (changes: Partial<T>) => void {
  let isStoredAlready = false
  store.subscribe((now, before) => {
    if (!isStoredAlready) write(now, before)
    isStoredAlready = false // also for what the next listeners change
  })
  return (changes) => {
    isStoredAlready = true
    store.setState(changes)
  }
}
