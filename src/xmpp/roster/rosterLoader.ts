import { fetchRoster } from '@/xmpp/roster/roster'

const RETRY_MS = 1000

/**
 * Loads a session's roster once, however many callers ask. After a failure the next call tries again, at most once a
 * second.
 */
export function createRosterLoader(isCurrent: () => boolean): () => Promise<boolean> {
  let loaded = false
  let running: Promise<boolean> | undefined
  let nextTryAt = 0

  async function load(): Promise<boolean> {
    loaded = await fetchRoster()
    running = undefined
    nextTryAt = performance.now() + RETRY_MS
    return loaded
  }

  return async () => {
    if (loaded) return true
    if (running) return running
    if (!isCurrent() || performance.now() < nextTryAt) return false
    running = load()
    return running
  }
}
