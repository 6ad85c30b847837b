import { joinList } from '@/core/joinList'
import { type ObservableStore, observableStore } from '@/core/observableStore'
import type { StateCreator } from 'zustand'

const values = joinList<() => void>()

/** A value that each account gets anew. */
export function perAccount<T>(make: () => T): () => T {
  let value: T | undefined
  values.join(() => (value = undefined))
  return () => (value ??= make())
}

/** A store that each account finds as it was at the start. */
export function perAccountStore<T>(initializer: StateCreator<T>): ObservableStore<T> {
  const store = observableStore(initializer)
  values.join(() => store.setState(store.getInitialState(), true))
  return store
}

/** Only after everybody of `accountReset`: whoever aborts his work there still looks for it here. */
export function forgetAccountValues(): void {
  for (const forget of values) forget()
}
