import { withTimeout } from '@/core/withTimeout'

/** What a shell or a device answers; the fallback when it fails or stays silent. */
export async function answerWithin<T>(ms: number, ask: () => T | Promise<T>, fallback: T): Promise<T> {
  try {
    return await withTimeout(Promise.resolve(ask()), ms, 'no answer')
  } catch {
    return fallback
  }
}

/** How long to wait for a server when signing off. A system may deny a network that is there: a goodbye still fits in. */
export const goodbyeLimit = (ms: number): number => (navigator.onLine === false ? 200 : ms)
