import { create, type StateCreator, type StoreApi, type UseBoundStore } from 'zustand'

/** A store that screens use as a hook and everything else through `getState`, `setState` and `subscribe`. */
export type ObservableStore<T> = UseBoundStore<StoreApi<T>>

export const observableStore = <T>(initializer: StateCreator<T>): ObservableStore<T> => create<T>()(initializer)

/** The `state` of a stored record; none when it is missing, broken or of another version. */
export function readStoredState(key: string): Record<string, unknown> | undefined {
  try {
    const record: unknown = JSON.parse(localStorage.getItem(key) ?? 'null')
    if (!record || typeof record !== 'object') return undefined
    const { state, version } = record as { state?: unknown; version?: unknown }
    return version === 0 && state && typeof state === 'object' ? (state as Record<string, unknown>) : undefined
  } catch {
    return undefined
  }
}

/** Writes a record in the stored form. Throws when the storage refuses it. */
export function writeStoredState(key: string, state: object): void {
  localStorage.setItem(key, JSON.stringify({ state, version: 0 }))
}
