const STORAGE_KEY = 'tc_last_error'

/** Keeps the latest crash of a screen, for the settings and for a report. */
export function rememberCrash(error: Error, componentStack: string): void {
  const { message, stack, cause } = error
  const whole = cause instanceof Error ? `${stack}\n${cause.stack}` : stack
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify({ msg: message, stack: whole, componentStack, ts: Date.now() }))
  } catch {
    // The console has it too.
  }
}

/** The latest crash as a text; empty when there was none. */
export function lastCrashText(): string {
  try {
    const crash = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}') as { msg?: string; stack?: string; ts?: number }
    const time = crash.ts && new Date(crash.ts).toLocaleString('ru')
    return [time, crash.msg, crash.stack].filter(Boolean).join('\n')
  } catch {
    return ''
  }
}
