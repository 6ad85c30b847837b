import { reportLocalError } from '@/core/log/errorJournal'
import { journalPairOf } from '@/core/log/journalMapping'
import { redactLogData, redactLogText } from '@/core/log/redaction'
import { plainText, serializeLogData } from '@/core/log/serializeLogData'
import { platformBridge } from '@/core/platform/bridgeTypes'

/** From the least to the most serious. */
const LOG_LEVELS = ['trace', 'debug', 'info', 'warn', 'error'] as const
export type LogLevel = (typeof LOG_LEVELS)[number]

/** One kept line, redacted already. */
export interface LogEntry {
  /** ISO time in UTC. */
  ts: string
  level: LogLevel
  cat: string
  msg: string
  data?: unknown
}

export const LOG_BUFFER_LIMIT = 5000
/** The buffer may outgrow its limit by this much, so that old entries go in blocks and not one by one. */
const TRIM_BLOCK = 500

let buffer: LogEntry[] = []
let sequence = 0
let minLevel: LogLevel = 'trace'
let crashHooksInstalled = false

function jsonText(data: unknown): string {
  try {
    return JSON.stringify(data) ?? plainText(data)
  } catch {
    return plainText(data)
  }
}

const dataSuffix = (entry: LogEntry) => (entry.data === undefined ? '' : ` ${jsonText(entry.data)}`)

function formatLogLine(entry: LogEntry): string {
  const number = String(++sequence).padStart(6, '0')
  return `${entry.ts} #${number} [${entry.level.toUpperCase()}] [${entry.cat}] ${entry.msg}${dataSuffix(entry)}`
}

function keep(entry: LogEntry): void {
  buffer.push(entry)
  if (buffer.length >= LOG_BUFFER_LIMIT + TRIM_BLOCK) buffer = buffer.slice(-LOG_BUFFER_LIMIT)
}

const CONSOLE_METHODS = { trace: 'debug', debug: 'debug', info: 'info', warn: 'warn', error: 'error' } as const

/** Redacts, keeps and writes one line. The error journal counts it even when the level is too low to keep it. */
export function writeLogEntry(level: LogLevel, category: string, message: string, ...data: unknown[]): void {
  const pair = journalPairOf(level, category, message)
  if (pair) reportLocalError(...pair)
  if (LOG_LEVELS.indexOf(level) < LOG_LEVELS.indexOf(minLevel)) return

  const entry: LogEntry = { ts: new Date().toISOString(), level, cat: category, msg: redactLogText(message) }
  const value = data.length > 1 ? data : data[0]
  if (value !== undefined) entry.data = redactLogData(serializeLogData(value))
  keep(entry)
  const line = formatLogLine(entry)
  try {
    // The shell answers with a promise. Left alone, a refusal would be logged as a failure, with more lines to refuse.
    Promise.resolve(platformBridge()?.logWrite?.(line)).catch(() => {})
  } catch {
    // The line is still in the buffer and on the console.
  }
  const method = CONSOLE_METHODS[level]
  if (entry.data === undefined) console[method](line)
  else console[method](line, entry.data)
}

const writerOf =
  (level: LogLevel) =>
  (category: string, message: string, ...data: unknown[]): void =>
    writeLogEntry(level, category, message, ...data)

const getBuffer = (): LogEntry[] => buffer.slice(-LOG_BUFFER_LIMIT)

/** How many entries there are, without a copy of them. */
const getLength = (): number => Math.min(buffer.length, LOG_BUFFER_LIMIT)

const getText = (): string =>
  getBuffer()
    .map((entry) => `${entry.ts} [${entry.level}] [${entry.cat}] ${entry.msg}${dataSuffix(entry)}`)
    .join('\n')

/** The one logger. Redaction goes by key: put private texts under a key that names them, never into the message. */
export const log = {
  trace: writerOf('trace'),
  debug: writerOf('debug'),
  info: writerOf('info'),
  warn: writerOf('warn'),
  error: writerOf('error'),

  /** A milestone, found in the log by "MARKER|" and its name. */
  marker(name: string, data?: unknown): void {
    writeLogEntry('info', 'app', `MARKER|${name}`, data)
  },

  /** Notes that a long text passed by; only its length is kept. */
  blob(category: string, message: string, text: string | null | undefined, limit = 8000): void {
    const { length } = (text ??= '')
    const half = Math.floor(limit / 2)
    const data =
      length <= limit
        ? { length, text }
        : { length, head: text.slice(0, half), tail: text.slice(-half), truncated: true }
    writeLogEntry('debug', category, message, data)
  },

  setMinLevel(level: LogLevel): void {
    minLevel = level
    writeLogEntry('info', 'app', `log minLevel → ${level}`)
  },
  getMinLevel: (): LogLevel => minLevel,

  getBuffer,
  getLength,
  getText,
  clear(): void {
    buffer = []
    sequence = 0
    writeLogEntry('info', 'app', 'log buffer cleared')
  },

  async copyToClipboard(): Promise<boolean> {
    const { copyText } = await import('@/core/window/copyText') // it logs, so it can't be loaded first
    return copyText(getText(), 'Логи скопированы')
  },

  /** Does nothing where the shell keeps no log folder. */
  async openLogFolder(): Promise<void> {
    try {
      await platformBridge()?.logOpenFolder?.()
    } catch (error) {
      writeLogEntry('error', 'app', 'open log folder failed', error)
    }
  },

  /** Heads the log of one run; call it first. */
  sessionStart(): void {
    writeLogEntry('info', 'app', '=== TremzorChat session start ===', {
      userAgent: navigator.userAgent,
      platform: navigator.platform,
      language: navigator.language,
      href: location.href,
      version: platformBridge()?.version,
      time: new Date().toISOString(),
    })
  },

  /** Counts the page's uncaught failures in the error journal. Once per page. */
  installCrashHooks(): void {
    if (typeof window === 'undefined' || crashHooksInstalled) return
    crashHooksInstalled = true
    window.addEventListener('error', (event) => {
      const { message, filename, lineno, colno } = event
      const error: unknown = event.error
      writeLogEntry('error', 'app', 'WINDOW_ERROR', { message, filename, lineno, colno, error: error ?? undefined })
    })
    window.addEventListener('unhandledrejection', ({ reason }: PromiseRejectionEvent) =>
      writeLogEntry('error', 'app', 'UNHANDLED_REJECTION', {
        reason: reason instanceof Error ? reason : plainText(reason),
      }),
    )
    writeLogEntry('info', 'app', 'crash hooks installed')
  },
}

// Failures before the start-up installs its hooks are logged too, though not counted.
if (typeof window !== 'undefined') {
  window.addEventListener('error', ({ message, filename, lineno, colno, error }: ErrorEvent) =>
    writeLogEntry('error', 'app', 'window.onerror', { message, filename, lineno, colno, error: error as unknown }),
  )
  window.addEventListener('unhandledrejection', ({ reason }: PromiseRejectionEvent) =>
    writeLogEntry('error', 'app', 'unhandledrejection', { reason: reason as unknown }),
  )
}

/** Local time of day with milliseconds, as 09:05:07.042. */
export function logClockTime(at = Date.now()): string {
  const date = new Date(at)
  const two = (value: number) => String(value).padStart(2, '0')
  const ms = String(date.getMilliseconds()).padStart(3, '0')
  return `${two(date.getHours())}:${two(date.getMinutes())}:${two(date.getSeconds())}.${ms}`
}
