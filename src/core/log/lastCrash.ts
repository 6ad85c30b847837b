import { parseItem, writeItem } from '@/core/storedItem'

const STORAGE_KEY = 'tc_last_error'

/** Keeps the latest crash of a screen, for the settings and for a report. */
export function rememberCrash(error: Error, componentStack: string): void {
  const { message, stack, cause } = error
  const whole = cause instanceof Error ? `${stack}\n${cause.stack}` : stack
  // If it can't be stored, the console has it too.
  writeItem(STORAGE_KEY, JSON.stringify({ msg: message, stack: whole, componentStack, ts: Date.now() }))
}

/** The latest crash as a text; empty when there was none. */
export function lastCrashText(): string {
  const { msg, stack, ts } = (parseItem(STORAGE_KEY) ?? {}) as { msg?: string; stack?: string; ts?: number }
  const time = ts && new Date(ts).toLocaleString('ru')
  return [time, msg, stack].filter(Boolean).join('\n')
}
