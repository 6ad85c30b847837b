import { keepItem } from '@/core/keptStorage'
import { signal } from '@/core/signal'
import { parseItem } from '@/core/storedItem'

/** Screen modules keep their things in local storage under this. */
export const MODULE_STORAGE_PREFIX = 'tremzor.channels.'

type Listener = (key: string, value: unknown) => void

export interface ModuleSettings {
  /** Nothing for a setting that isn't there or can't be read. */
  get(key: string): unknown
  set(key: string, value: unknown): Promise<void>
  subscribe(listener: Listener): () => void
}

/** The small settings store of the screen modules. */
export function createSettings(): ModuleSettings {
  const listeners = signal<Parameters<Listener>>()
  const storageKey = (key: string) => `${MODULE_STORAGE_PREFIX}setting.${key}`
  return {
    get: (key) => parseItem(storageKey(key)),
    set(key, value) {
      // Where it isn't stored, listeners hear of the change all the same; it just won't outlast the run.
      keepItem(storageKey(key), JSON.stringify(value))
      listeners.tell(key, value)
      return Promise.resolve()
    },
    subscribe: listeners.subscribe,
  }
}
