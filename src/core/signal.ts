import { log } from '@/core/log/logger'

/** Tells all who listen. One that fails is logged and keeps it neither from the others nor from whoever tells. */
export function signal<A extends unknown[] = []>() {
  const listeners = new Set<(...args: A) => void>()
  return {
    subscribe(listener: (...args: A) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    tell(...args: A): void {
      for (const listener of listeners)
        try {
          listener(...args)
        } catch (error) {
          log.error('app', 'a listener failed', error)
        }
    },
  }
}
