/*
 * Keeps the failed OMEMO traces as one stored JSON list and reads them back with the fields
 * checked anew, since the stored value can hold anything. Storing filters the traces it is given
 * and replaces the whole list; restoring drops entries that don't fit, redacts and cuts the texts,
 * and marks the rest as failed. Both ends use the same age and count limits.
 */
import { recordOf } from '@/core/json'
import { redactLogText } from '@/core/log/redaction'
import { parseItem, writeItem } from '@/core/storedItem'
import {
  isOmemoTraceId,
  OMEMO_TRACE_MAX_AGE_MS,
  TRACE_STEP_LIMIT,
  type ProcessTrace,
  type TraceStep,
} from '@/core/traces/processTrace'

/** Failed decryptions outlive the page here, so that a failed message can still be explained. */
const STORAGE_KEY = 'tremzor.omemo.diagnostics.v1'
const PERSISTED_TRACE_LIMIT = 50
const RESTORED_TEXT_LENGTH = 512

const isRecent = (startedAt: number) => Date.now() - startedAt <= OMEMO_TRACE_MAX_AGE_MS

/** Writes the failed decryptions among the traces; answers the ids that are stored now. */
export function storeFailedDecryptions(traces: Iterable<ProcessTrace>): Set<string> {
  // A trace that hasn't finished has no `ok` yet, and `ok !== true` lets it in once it has an
  // error step.
  const failed = [...traces]
    .filter(({ id, ok, startedAt }) => isOmemoTraceId(id) && ok !== true && isRecent(startedAt))
    .filter(({ steps }) => steps.some(({ kind }) => kind === 'error'))
    .toSorted((a, b) => a.startedAt - b.startedAt)
    .slice(-PERSISTED_TRACE_LIMIT)
  writeItem(STORAGE_KEY, JSON.stringify(failed)) // if not, they are still in memory
  return new Set(failed.map(({ id }) => id))
}

const isTime = (value: unknown): value is number => Number.isFinite(value)
const isKind = (value: unknown): value is TraceStep['kind'] =>
  value === 'info' || value === 'ok' || value === 'warn' || value === 'error'
const cleanText = (text: string) => redactLogText(text).slice(0, RESTORED_TEXT_LENGTH)

/**
 * Answers no step or one, so flatMap drops a malformed step and keeps its neighbours.
 */
function restoredStep(value: unknown): TraceStep[] {
  const { at, kind, text, detail } = recordOf(value)
  if (!isTime(at) || !isKind(kind) || typeof text !== 'string') return []
  const step: TraceStep = { at, kind, text: cleanText(text) }
  return [typeof detail === 'string' ? { ...step, detail: cleanText(detail) } : step]
}

function restoredTrace(value: unknown): ProcessTrace[] {
  const { id, ok, startedAt, finishedAt, steps: stored } = recordOf(value)
  if (typeof id !== 'string' || !isOmemoTraceId(id) || ok === true || !Array.isArray(stored)) return []
  if (!isTime(startedAt) || !isRecent(startedAt)) return []
  const steps = stored.flatMap(restoredStep).slice(0, TRACE_STEP_LIMIT)
  // Without an end time the last step gives it: started at 1000, last step at 4000, ends at 4000.
  // With no steps it ends at its start.
  const end = isTime(finishedAt) ? finishedAt : (steps.at(-1)?.at ?? startedAt)
  return [{ id, title: 'Расшифровка сообщения', startedAt, steps, finishedAt: end, ok: false }]
}

export function restoreFailedDecryptions(): ProcessTrace[] {
  const list = parseItem(STORAGE_KEY)
  return Array.isArray(list) ? list.slice(-PERSISTED_TRACE_LIMIT).flatMap(restoredTrace) : []
}
