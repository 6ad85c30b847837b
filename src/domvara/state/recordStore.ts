import { signal } from '@/core/signal'

export interface RecordStore<T> {
  get: () => T
  /** Lays the changes over the record. */
  set: (change: Partial<T>) => void
  /** The answer unsubscribes. */
  subscribe: (listener: () => void) => () => void
}

/** A record that is replaced as a whole. Everybody hears of a change who listened when it came. */
export function recordStore<T extends object>(initial: T): RecordStore<T> {
  let record = initial
  const listeners = signal()
  return {
    get: () => record,
    set(change) {
      record = { ...record, ...change }
      listeners.tell()
    },
    subscribe: listeners.subscribe,
  }
}
