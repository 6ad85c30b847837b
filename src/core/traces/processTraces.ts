import { redactLogText } from '@/core/log/redaction'
import { signal } from '@/core/signal'
import {
  isOmemoTraceId,
  OMEMO_TRACE_MAX_AGE_MS,
  TRACE_STEP_LIMIT,
  type ProcessTrace,
  type TraceStep,
} from '@/core/traces/processTrace'
import { restoreFailedDecryptions, storeFailedDecryptions } from '@/core/traces/traceStorage'

const TRACE_LIMIT = 200

const processTraces = new Map<string, ProcessTrace>()
const listeners = signal<[id: string]>()
/** The decryptions that the stored list holds now. */
let persistedTraceIds = new Set<string>()
let tracesRestored = false

function restoreTraces(): void {
  if (tracesRestored) return
  tracesRestored = true
  for (const trace of restoreFailedDecryptions()) {
    processTraces.set(trace.id, trace)
    persistedTraceIds.add(trace.id)
  }
}

function hold(trace: ProcessTrace, persist = false): void {
  processTraces.set(trace.id, trace)
  if (persist) persistedTraceIds = storeFailedDecryptions(processTraces.values())
  listeners.tell(trace.id)
}

/** Makes room for one more trace. Failed decryptions go last: users ask about those. */
function evictProcessTraces(): void {
  while (processTraces.size >= TRACE_LIMIT) {
    const traces = [...processTraces.values()]
    const dispensable = traces.find(({ id, ok }) => ok !== false || !isOmemoTraceId(id))
    processTraces.delete((dispensable ?? traces[0]!).id)
  }
}

/** Starts a trace, or starts it again. */
export function traceStart(id: string, title: string): void {
  restoreTraces()
  if (!processTraces.has(id)) evictProcessTraces()
  hold({ id, title: redactLogText(title), startedAt: Date.now(), steps: [] })
}

/** Adds a step. Does nothing for a trace that isn't held. */
export function traceStep(id: string, kind: TraceStep['kind'], text: string, detail?: string): void {
  const trace = processTraces.get(id)
  if (!trace || trace.steps.length > TRACE_STEP_LIMIT) return
  const at = Date.now()
  const add = (step: TraceStep, persist = false) => hold({ ...trace, steps: [...trace.steps, step] }, persist)
  if (trace.steps.length === TRACE_STEP_LIMIT)
    return add({ at, kind: 'warn', text: '…дальнейшие шаги не пишем, их слишком много' })
  const step: TraceStep = { at, kind, text: redactLogText(text) }
  if (detail !== undefined) step.detail = redactLogText(detail)
  add(step, kind === 'error' && isOmemoTraceId(id))
}

export function traceFinish(id: string, ok: boolean): void {
  const trace = processTraces.get(id)
  if (!trace) return
  const persist = isOmemoTraceId(id) && (!ok || persistedTraceIds.has(id))
  hold({ ...trace, finishedAt: Date.now(), ok }, persist)
}

/** The trace as it is now; every change makes a new record. */
export function traceGet(id: string): ProcessTrace | undefined {
  restoreTraces()
  const trace = processTraces.get(id)
  const expired = trace && id.startsWith('omemo:') && Date.now() - trace.startedAt > OMEMO_TRACE_MAX_AGE_MS
  if (!expired) return trace
  processTraces.delete(id)
  return undefined
}

/** Hears the id of every changed trace. */
export const onTrace = listeners.subscribe
