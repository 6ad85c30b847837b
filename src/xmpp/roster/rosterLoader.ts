import { wait } from '@/core/wait'
import { fetchRoster } from '@/xmpp/roster/roster'

const RETRY_MS = 1000

/** Loads a session's roster once, however many callers ask. After a failure the next call tries again, a second later. */
export function createRosterLoader(isCurrent: () => boolean): () => Promise<boolean> {
  let loaded = false
  let running: Promise<boolean> | undefined
  let nextTryAt = 0

  async function load(): Promise<boolean> {
    const pause = nextTryAt - performance.now()
    if (pause > 0) await wait(pause)
    loaded = await fetchRoster()
    running = undefined
    nextTryAt = performance.now() + RETRY_MS
    return loaded
  }

  return async () => {
    if (loaded) return true
    if (running) return running
    if (!isCurrent()) return false
    running = load()
    return running
  }
}
