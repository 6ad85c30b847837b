import { errorText } from '@/core/errorText'
import {
  ConnectionChanged,
  DeliveryRefused,
  DeliveryUnconfirmed,
  KeysElsewhere,
  KeysNotLoaded,
  KeysNotSaved,
  NoAnswerAboutKeys,
  NoReadersYet,
  ReaderAway,
  ServerFull,
  TextOmemoTrustRequired,
  TextOmemoUnavailable,
} from '@/xmpp/outbox/outboxErrors'
import { MAX_ATTEMPTS, type OutboxItem, type OutboxState, retryDelayMs, tryAt } from '@/xmpp/outbox/outboxItems'

/** What else counts when an attempt has failed. */
interface Circumstances {
  online: boolean
  /** Since the attempt began, somebody's devices changed or were confirmed: that may be what the message waits for. */
  hasNews: boolean
  /** Another tab that has the keys finds the message, too. */
  isElsewhere: boolean
  now: number
  rand: number
}

/** What happens to the queued message next, and which hook is told. */
export interface Outcome {
  item: OutboxItem
  tells?: 'onTrustPending' | 'onRetryLater' | 'onFailed'
}

/** The message may have arrived: the attempt counts although the connection is lost. */
const wasWritten = (error: unknown) => error instanceof DeliveryUnconfirmed || error instanceof DeliveryRefused

/** What the message waits for, however long; nothing when the failure counts. `at`: its next try. */
function waitAfter(error: unknown, at: number): OutboxState | undefined {
  if (error instanceof TextOmemoTrustRequired) return { is: 'parked', for: 'trust' }
  if (error instanceof ReaderAway) return { is: 'parked', for: 'reader' }
  if (error instanceof NoReadersYet) return { is: 'due', at, for: 'reader' }
  if (error instanceof KeysNotLoaded || error instanceof NoAnswerAboutKeys) return { is: 'due', at, for: 'keys' }
  if (error instanceof ServerFull) return { is: 'due', at, for: 'serverDisk' }
  return error instanceof KeysNotSaved ? { is: 'due', at, for: 'disk' } : undefined
}

/**
 * Decides what happens after a failed attempt: the message waits for what it lacks, is tried again, or has failed for
 * good.
 */
export function afterFailure(before: OutboxItem, failure: unknown, circumstances: Circumstances): Outcome {
  const { online, hasNews, isElsewhere, now, rand } = circumstances
  const error = errorText(failure)
  const item = { ...before, error, omemoBlocked: failure instanceof TextOmemoUnavailable }
  const waits = (before.waits ?? 0) + 1
  const state = waitAfter(failure, hasNews ? now : now + retryDelayMs(waits, rand))

  if (failure instanceof KeysElsewhere && isElsewhere) return { item: tryAt(before, Infinity) } // the other tab has it
  if (state?.is === 'parked')
    return hasNews ? { item: tryAt({ ...item, state }, now) } : { item: { ...item, state }, tells: 'onTrustPending' }
  // What it waits for hasn't changed.
  if (failure instanceof ConnectionChanged || (!online && !wasWritten(failure))) return { item: tryAt(item, now) }
  if (state) return { item: { ...item, waits, state }, tells: 'onRetryLater' }
  const isRefused = failure instanceof DeliveryRefused || failure instanceof KeysElsewhere
  const attempts = item.attempts + (isRefused ? 0 : 1)
  if (isRefused || attempts >= MAX_ATTEMPTS)
    return { item: { ...item, attempts, state: { is: 'failed' } }, tells: 'onFailed' }
  // The next connection starts with an unconfirmed message, without a pause.
  const at = failure instanceof DeliveryUnconfirmed ? now : now + retryDelayMs(attempts, rand)
  return { item: { ...item, attempts, state: { is: 'due', at } }, tells: 'onRetryLater' }
}
