export type LogLevel = 'trace' | 'debug' | 'info' | 'warn' | 'error'

const write =
  (level: LogLevel) =>
  (category: string, message: string, ...data: unknown[]): void =>
    console[level === 'trace' ? 'debug' : level](`[${category}] ${message}`, ...data.map(() => '…'))

export const log = {
  trace: write('trace'),
  debug: write('debug'),
  info: write('info'),
  warn: write('warn'),
  error: write('error'),
  /** A milestone, found in the log by "MARKER|" and its name. */
  marker: (name: string, data?: unknown): void => write('info')('app', `MARKER|${name}`, data),
}
