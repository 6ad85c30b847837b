/*
 * Turns one trace into lines of text: title, clock time of the start, the steps, then the outcome.
 * Times count from the start in seconds, and a trace without an end is measured up to now.
 */
import { logClockTime } from '@/core/log/logger'
import { traceGet } from '@/core/traces/processTraces'

const TRACE_STEP_ICONS = { info: '·', ok: '✓', warn: '!', error: '✕' } as const

/** A trace as text that a user can read and send on. */
export function traceText(id: string): string {
  const trace = traceGet(id)
  if (!trace) return 'Процесс не найден – возможно, приложение перезапускали.'
  // 1500 ms after the start gives 1.5с.
  const since = (time: number) => `${((time - trace.startedAt) / 1000).toFixed(1)}с`
  const steps = trace.steps.map(
    ({ at, kind, text, detail }) =>
      `${TRACE_STEP_ICONS[kind]} +${since(at).padStart(7)}  ${text}${detail ? ` - ${detail}` : ''}`,
  )
  const end = trace.finishedAt
  const outcome =
    end === undefined
      ? `Ещё идёт, прошло ${since(Date.now())}`
      : `${trace.ok ? 'Готово за' : 'Не получилось, прошло'} ${since(end)}`
  return [trace.title, `начато ${logClockTime(trace.startedAt)}`, '', ...steps, '', outcome].join('\n')
}
