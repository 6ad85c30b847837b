import { parseStoredState } from '@/core/observableStore'

type Fields = Record<string, unknown>

const fieldsOf = (value: unknown): Fields => (value && typeof value === 'object' ? (value as Fields) : {})

/** The fields in which two records differ, as the second one has them. */
export function changedFields(before: unknown, after: unknown): Fields {
  const [was, is] = [fieldsOf(before), fieldsOf(after)]
  const names = new Set([...Object.keys(was), ...Object.keys(is)])
  const changed = [...names].filter((name) => JSON.stringify(was[name]) !== JSON.stringify(is[name]))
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
