import { log } from '@/core/log/logger'

const PAUSE_MS = 200

/**
 * Writes the first change at once and merges those of the next 200 ms, so that a burst of messages doesn't write
 * the whole record for each. Only `writeNow` raises: what a full storage refuses is logged, and goes with the next one.
 */
export function mergedWrites(write: () => void) {
  let pause: ReturnType<typeof setTimeout> | undefined
  let waiting = false

  function rest() {
    waiting = false
    clearTimeout(pause)
    pause = setTimeout(() => {
      pause = undefined
      flush()
    }, PAUSE_MS)
  }
  function writeNow() {
    write()
    rest()
  }
  /** Writes what still waits. */
  function flush() {
    if (!waiting) return
    try {
      writeNow()
    } catch (error) {
      log.warn('app', 'chat preferences not saved', { error })
      rest()
    }
  }
  function changed() {
    waiting = true
    if (pause === undefined) flush()
  }
  return { changed, writeNow, flush }
}
