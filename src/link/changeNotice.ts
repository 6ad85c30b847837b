import { signal } from '@/core/signal'

type Listener = () => void

/** Tells screens and the session that something stored has changed. */
interface ChangeNotice {
  subscribe: (listener: Listener) => () => void
  tell: Listener
  /** Raised by every change, for `useSyncExternalStore`. */
  version: () => number
}

/** `follow` brings changes from elsewhere for as long as somebody listens. */
export function changeNotice(follow?: (tell: Listener) => () => void): ChangeNotice {
  let changes = 0
  const tell = () => {
    changes++
    listeners.tell()
  }
  const listeners = signal(follow && (() => follow(tell)))
  return {
    tell,
    version: () => changes,
    subscribe: (listener) => listeners.subscribe(() => listener()), // one function may listen twice
  }
}

/** Other windows changed a key with this beginning, or cleared the storage. */
export function followStorage(keyPrefix: string, tell: Listener): () => void {
  const onStorage = ({ key }: StorageEvent) => {
    if (key === null || key.startsWith(keyPrefix)) tell()
  }
  addEventListener('storage', onStorage)
  return () => removeEventListener('storage', onStorage)
}
