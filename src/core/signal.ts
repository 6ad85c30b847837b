import { log } from '@/core/log/logger'

/**
 * Tells all who listen. One that fails is logged and keeps it neither from the others nor from whoever tells.
 * @param whileHeard runs when the first one listens; what it answers, when nobody does any more
 */
export function signal<A extends unknown[] = []>(whileHeard?: () => () => unknown) {
  const listeners = new Set<(...args: A) => void>()
  let ignore: (() => unknown) | undefined
  return {
    subscribe: (listener: (...args: A) => void): (() => void) => {
      const isFirst = listeners.size === 0
      listeners.add(listener)
      if (isFirst) ignore = whileHeard?.()
      return () => {
        if (listeners.delete(listener) && listeners.size === 0) ignore?.()
      }
    },
    tell: (...args: A): void => {
      const present = [...listeners] // one that listens anew while it is told would be told for ever
      for (const listener of present)
        try {
          if (listeners.has(listener)) listener(...args)
        } catch (error) {
          log.error('app', 'a listener failed', error)
        }
    },
  }
}
