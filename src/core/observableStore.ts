import { create, type StateCreator, type StoreApi } from 'zustand'
import { isRecord, parseJson, recordOf } from '@/core/json'
import { readItem } from '@/core/storedItem'
import { signal } from '@/core/signal'

/** A store that screens use as a hook and everything else through `getState`, `setState` and `subscribe`. */
export type ObservableStore<T> = StoreApi<T> & (() => T) & (<U>(selector: (state: T) => U) => U)

/** During `inOneChange`: the stores that changed, each with what tells its listeners. */
let untold: Map<object, () => void> | undefined

export function observableStore<T>(initializer: StateCreator<T>): ObservableStore<T> {
  return create<T>()((set, get, store) => {
    const changed = signal<[before: T]>()
    store.subscribe((_now, before) => {
      if (!untold) changed.tell(before)
      else if (!untold.has(store)) untold.set(store, () => changed.tell(before))
    })
    store.subscribe = (listener) => changed.subscribe((before) => listener(get(), before))
    return initializer(set, get, store)
  })
}

/** Runs many operations, which see each other's changes. Screens and listeners hear of each store once, at the end. */
export function inOneChange(work: () => void): void {
  if (untold) return work()
  const changed = (untold = new Map<object, () => void>())
  try {
    work()
  } finally {
    untold = undefined
    for (const tell of changed.values()) tell()
  }
}

/** The `state` of a record's text; none when it is missing, broken or of another version. */
export function parseStoredState(text: string | null): Record<string, unknown> | undefined {
  const { state, version } = recordOf(parseJson(text ?? ''))
  return version === 0 && isRecord(state) ? state : undefined
}

export const readStoredState = (key: string): Record<string, unknown> | undefined => parseStoredState(readItem(key))

export const storedForm = (state: object): string => JSON.stringify({ state, version: 0 })

/** Writes a record in the stored form. Throws when the storage refuses it. */
export const writeStoredState = (key: string, state: object): void => localStorage.setItem(key, storedForm(state))
