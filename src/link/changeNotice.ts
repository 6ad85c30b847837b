import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'

type Listener = () => void

/** Tells screens and the session that something stored has changed. */
export interface ChangeNotice {
  subscribe: (listener: Listener) => () => void
  tell: Listener
  /** Raised by every change, for `useSyncExternalStore`. */
  version: () => number
}

/** `follow` brings changes from elsewhere for as long as somebody listens. */
export function changeNotice(follow?: (tell: Listener) => () => void): ChangeNotice {
  const listeners = new Set<Listener>()
  let changes = 0
  let unfollow: (() => void) | undefined
  const tell = () => {
    changes++
    for (const listener of listeners)
      try {
        listener()
      } catch (error) {
        log.warn('app', 'a Link listener failed', errorText(error))
      }
  }
  return {
    tell,
    version: () => changes,
    subscribe(listener) {
      const own = () => listener()
      if (!listeners.size) unfollow = follow?.(tell)
      listeners.add(own)
      return () => {
        if (listeners.delete(own) && !listeners.size) unfollow?.()
      }
    },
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
