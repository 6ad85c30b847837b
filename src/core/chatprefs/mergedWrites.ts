import { log } from '@/core/log/logger'

const PAUSE_MS = 200

/**
 * Writes the first change at once and merges those of the next 200 ms, so that a burst of messages doesn't write
 * the whole record for each. A write that fails at once raises; a merged one is logged.
 */
export function mergedWrites(write: () => void) {
  let pause: ReturnType<typeof setTimeout> | undefined
  let waiting = false

  function writeNow() {
    write()
    waiting = false
    clearTimeout(pause)
    pause = setTimeout(() => {
      pause = undefined
      flush()
    }, PAUSE_MS)
  }
  /** Writes what still waits. */
  function flush() {
    if (!waiting) return
    try {
      writeNow()
    } catch (error) {
      log.warn('app', 'chat preferences not saved', { error })
    }
  }
  function changed() {
    waiting = true
    if (pause === undefined) writeNow()
  }
  return { changed, writeNow, flush }
}
