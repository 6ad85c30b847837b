export type TraceStepKind = 'info' | 'ok' | 'warn' | 'error'

export interface TraceStep {
  /** In ms, as all times here. */
  at: number
  kind: TraceStepKind
  text: string
  detail?: string
}

/** What one download or decryption did, step by step, for a user who asks why it failed. */
export interface ProcessTrace {
  id: string
  title: string
  startedAt: number
  steps: readonly TraceStep[]
  finishedAt?: number
  ok?: boolean
}

const OMEMO_TRACE_ID_PATTERN = /^omemo:h:[0-9a-f]{64}$/

/** Whether a trace is about the decryption of one message. */
export const isOmemoTraceId = (id: string): boolean => OMEMO_TRACE_ID_PATTERN.test(id)

export const OMEMO_TRACE_MAX_AGE_MS = 7 * 24 * 3_600_000
export const TRACE_STEP_LIMIT = 60
