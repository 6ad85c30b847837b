import { writeLogEntry } from '@/core/log/logger'
import { signal } from '@/core/signal'

type CallReportLevel = 'info' | 'ok' | 'warn' | 'error'

interface CallReportLine {
  /** Milliseconds since the report began. */
  t: number
  level: CallReportLevel
  text: string
}

type Listener = (lines: readonly CallReportLine[]) => void

const KEPT_LINES = 200

/** Replaced, never changed: screens compare it. */
let lines: readonly CallReportLine[] = []
let startedAt = 0
const listeners = signal<Parameters<Listener>>()

function detailText(detail: unknown): string {
  if (detail === undefined) return ''
  try {
    const text = typeof detail === 'string' ? detail : (JSON.stringify(detail) ?? '')
    return text && text !== '{}' ? ` ${text}` : ''
  } catch {
    return ' [не сериализуется]'
  }
}

/** One step of the call, in words that a user can read and pass on. */
export function callReport(level: CallReportLevel, text: string, detail?: unknown): void {
  startedAt ||= Date.now()
  const line = { t: Date.now() - startedAt, level, text: text + detailText(detail) }
  lines = [...lines, line].slice(-KEPT_LINES)
  listeners.tell(lines)
  writeLogEntry(level === 'ok' ? 'info' : level, 'call', `[отчёт] ${line.text}`)
}

/** Forgets the last call. */
export function startCallReport(text: string): void {
  lines = []
  startedAt = Date.now()
  callReport('info', text)
}

export const callReportLines = (): readonly CallReportLine[] => lines

/** Called at once, and after every new line. The answer ends the subscription. */
export function onCallReport(listener: Listener): () => void {
  try {
    listener(lines)
  } catch {
    // The report must go on, whatever a screen does with it.
  }
  return listeners.subscribe(listener)
}

const reportLine = ({ t, level, text }: CallReportLine) =>
  `${String(t / 1000).padStart(6)}s ${level.toUpperCase().padEnd(5)} ${text}`

/** The report for a message or a file. */
export const callReportText = (): string =>
  [
    'Отчёт о звонке Tremzor',
    `Платформа: ${document.documentElement.dataset.platform || '?'}`,
    `UA: ${navigator.userAgent}`,
    `Время: ${new Date().toISOString()}`,
    '',
    ...lines.map(reportLine),
  ].join('\n')
