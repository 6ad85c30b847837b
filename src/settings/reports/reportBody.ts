import { log } from '@/core/log/logger'
import { redactLogText } from '@/core/log/redaction'

const REPORT_LOG_LINES = 1500
const REPORT_BODY_MAX_BYTES = 400_000
/** Room for the note at the end of a text that was cut. */
const NOTE_BYTES = 200
const LOG_TITLE = '\n\n===== Общий журнал приложения =====\n'

const encoder = new TextEncoder()
const bytesOf = (text: string): number => encoder.encode(text).length

/** Keeps keys, tokens and passwords out of a report. */
export const redactReportText = (text: string): string =>
  redactLogText(text)
    .replace(/(\baesgcm:\/\/[^\s#]*)#[\da-f]{80,}/gi, '$1#<ключ вырезан>')
    .replace(/\b[\da-f]{64,}\b/gi, '<ключ вырезан>')
    .replace(/\b\d{8,}:[\w-]{30,}/g, '<токен вырезан>')
    .replace(/("?\b(?:passwordPlain|passwordEnc|password|pass)\b"?\s*[:=]\s*)"[^"]*"/gi, '$1"<вырезано>"')

const lastLines = (lines: readonly string[], count: number): string =>
  `…начало отрезано, показаны последние ${count} строк из ${lines.length}\n${lines.slice(-count).join('\n')}`

/** Drops the end of a text that is too long. */
export function cutToBytes(text: string, limit: number): string {
  if (bytesOf(text) <= limit) return text
  let fits = 0
  let tooLong = text.length
  while (tooLong - fits > 1) {
    const middle = Math.floor((fits + tooLong) / 2)
    if (bytesOf(text.slice(0, middle)) <= limit - NOTE_BYTES) fits = middle
    else tooLong = middle
  }
  return `${text.slice(0, fits)}\n…дальше обрезано, отчёт был слишком длинным`
}

/** Of a log the newest lines tell what happened, so the oldest go: at most so many lines, and so many bytes. */
export function keepNewest(text: string, maxLines: number, maxBytes: number): string {
  const lines = text.split('\n')
  let room = maxBytes
  let kept = 0
  while (kept < Math.min(maxLines, lines.length)) {
    room -= bytesOf(lines[lines.length - 1 - kept]!) + 1
    if (room < -1) break // the last line needs no break after it
    kept++
  }
  if (kept === lines.length) return text
  // The note needs room too.
  for (; kept > 0; kept--) if (bytesOf(lastLines(lines, kept)) <= maxBytes) return lastLines(lines, kept)
  return cutToBytes(lines.at(-1)!, maxBytes)
}

/** The program's log for a report. Cut first, between two lines: half a key would pass for none. */
export function logForReport(maxLines = Infinity, maxBytes = REPORT_BODY_MAX_BYTES): string {
  const redacted = redactReportText(keepNewest(log.getText(), maxLines, maxBytes))
  return keepNewest(redacted, Infinity, maxBytes) // what stands for a secret may be longer
}

export function reportBody(text: string, withAppLog = false): string {
  const own = cutToBytes(redactReportText(text), REPORT_BODY_MAX_BYTES)
  const room = REPORT_BODY_MAX_BYTES - bytesOf(own) - bytesOf(LOG_TITLE)
  return withAppLog && room > NOTE_BYTES ? own + LOG_TITLE + logForReport(REPORT_LOG_LINES, room) : own
}
