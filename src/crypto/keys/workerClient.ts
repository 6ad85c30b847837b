import { log } from '@/core/log/logger'
import type { Gives, WorkerOp, WorkerReply, WorkerRequest } from '@/crypto/worker/protocol'

/*
 * The main thread's side of the crypto worker: one operation at a time, each of which may make several requests.
 * Killing the worker raises its generation; whatever belongs to an earlier one fails instead of touching the new worker.
 */

const REQUEST_TIMEOUT_MS = 15_000

interface PendingRequest {
  resolve: (result: unknown) => void
  reject: (error: Error) => void
  timer: ReturnType<typeof setTimeout>
}

let worker: Worker | undefined
let dead = false
let workerGeneration = 0
/** The generation under which the running operation started. */
let operationGeneration = 0
let lastRequestId = 0
let changingReplies = 0
const pendingRequests = new Map<number, PendingRequest>()
let operationQueue: Promise<unknown> = Promise.resolve()

const cancelled = () => new Error('OMEMO worker operation was cancelled')

/** Whether the worker was killed and no request started it again. */
export const isWorkerDead = (): boolean => dead

/** The worker's generation: it changes when the worker and everything in its memory is gone. */
export const currentGeneration = (): number => workerGeneration

/** Grows with every request that changed the worker's keys. */
export const keysRevision = (): number => changingReplies

/** Whether the worker is still the one with which the running operation started. */
export const isOperationCurrent = (): boolean => operationGeneration === workerGeneration

/** Throws when it isn't. To be called after every wait. */
export function checkOperation(): void {
  if (!isOperationCurrent()) throw cancelled()
}

/**
 * Runs an operation after all earlier ones. It fails when the worker is killed meanwhile. It must not wait for another
 * operation, which would wait for it.
 */
export function runWorkerOperation<T>(operation: () => Promise<T>): Promise<T> {
  const generation = workerGeneration
  const result = operationQueue.then(() => {
    if (workerGeneration !== generation) throw cancelled()
    operationGeneration = generation
    return operation()
  })
  operationQueue = result.catch(() => {})
  return result
}

/** Settles when the operations queued so far have ended. */
export const queuedOperations = (): Promise<unknown> => operationQueue

function startCryptoWorker(): Worker {
  if (worker) return worker
  dead = false
  const generation = workerGeneration
  const started = new Worker(new URL('../worker/cryptoWorker.ts', import.meta.url), { type: 'module' })
  const isCurrent = () => worker === started && workerGeneration === generation
  started.onmessage = ({ data: reply }: MessageEvent<WorkerReply>) => {
    const pending = isCurrent() ? pendingRequests.get(reply.id) : undefined
    if (!pending) return
    clearTimeout(pending.timer)
    pendingRequests.delete(reply.id)
    if (reply.ok && reply.changed) changingReplies += 1
    if (reply.ok) pending.resolve(reply.result)
    else pending.reject(new Error(reply.error || 'worker error'))
  }
  started.onerror = ({ message, filename, lineno }) => {
    if (!isCurrent()) return
    log.error('omemo', 'WORKER_ERROR', { message, filename, lineno })
    killWorker(new Error('OMEMO worker failed'))
  }
  worker = started
  log.info('omemo', 'crypto worker started')
  return started
}

/** Asks the worker from inside an operation. A worker that doesn't answer in time is killed. */
export function workerRequest<Op extends WorkerOp>(
  request: WorkerRequest<Op>,
  timeoutMs = REQUEST_TIMEOUT_MS,
): Promise<Gives<Op>> {
  return new Promise((resolve, reject) => {
    checkOperation()
    const target = startCryptoWorker()
    const id = ++lastRequestId
    const timer = setTimeout(
      () => killWorker(new Error(`omemo worker timeout ${timeoutMs}ms op=${request.op}`)),
      timeoutMs,
    )
    pendingRequests.set(id, { resolve: (result) => resolve(result as Gives<Op>), reject, timer })
    try {
      target.postMessage({ ...request, id })
    } catch {
      killWorker(new Error('OMEMO worker request failed'))
    }
  })
}

/** Ends the worker and fails everything that waits for it. The next request starts a new one that holds no keys. */
export function killWorker(reason: Error): void {
  worker?.terminate()
  worker = undefined
  dead = true
  workerGeneration += 1
  for (const { reject, timer } of pendingRequests.values()) {
    clearTimeout(timer)
    reject(reason)
  }
  pendingRequests.clear()
}
