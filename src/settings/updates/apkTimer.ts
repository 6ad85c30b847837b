import { log } from '@/core/log/logger'
import { apkRetryDelay } from '@/settings/updates/retryDelay'

const HURRY_MS = 5000

/** The one timer that makes the updater look again. */
export function apkTimer(check: () => void) {
  let timer: ReturnType<typeof setTimeout> | undefined
  let dueAt = 0
  let attempt = 0
  const schedule = (ms: number) => {
    clearTimeout(timer)
    dueAt = Date.now() + ms
    timer = setTimeout(() => {
      timer = undefined
      check()
    }, ms)
  }
  return {
    isArmed: () => timer !== undefined,
    schedule,
    /** After a failure. Answers in how many minutes. */
    retry(): number {
      if (timer === undefined) {
        schedule(apkRetryDelay(attempt++))
        log.info('app', 'android update retry', { inSec: Math.round((dueAt - Date.now()) / 1000) })
      }
      return Math.max(1, Math.round((dueAt - Date.now()) / 60_000))
    },
    /** Something speaks for another try: soon, but not all phones at once. */
    hurry(): void {
      if (timer !== undefined) schedule(Math.random() * HURRY_MS)
    },
    cancel({ reset = true } = {}): void {
      clearTimeout(timer)
      timer = undefined
      if (reset) attempt = 0
    },
  }
}
