import {
  ConnectionChanged,
  DeliveryRefused,
  DeliveryUnconfirmed,
  KeysElsewhere,
  KeysNotLoaded,
  KeysNotSaved,
  NoReadersYet,
  ReaderAway,
  ServerFull,
  TextOmemoTrustRequired,
  TextOmemoUnavailable,
} from '@/xmpp/outbox/outboxErrors'
import { type Hold, noteFailure, noteWait, type OutboxItem } from '@/xmpp/outbox/outboxItems'

/** What else counts when an attempt has failed. */
export interface Circumstances {
  online: boolean
  /** Since the attempt began, somebody's devices changed or were confirmed: that may be what the message waits for. */
  hasNews: boolean
  /** The message was in the stored queue at the start: another tab may be sending it. */
  wasFound: boolean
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

function holdAfter(error: unknown): Hold | undefined {
  if (error instanceof NoReadersYet) return { for: 'reader' }
  if (error instanceof ReaderAway) return { for: 'reader', away: true }
  if (error instanceof KeysNotLoaded) return { for: 'keys' }
  if (error instanceof TextOmemoTrustRequired) return { for: 'trust' }
  if (error instanceof ServerFull) return { for: 'serverDisk' }
  return error instanceof KeysNotSaved ? { for: 'disk' } : undefined
}

/**
 * Decides what happens after a failed attempt: the message waits for what it lacks, is tried again, or has failed for
 * good.
 */
export function afterFailure(before: OutboxItem, failure: unknown, circumstances: Circumstances): Outcome {
  const { online, hasNews, wasFound, now, rand } = circumstances
  const error = failure instanceof Error ? failure.message : String(failure)
  const item = { ...before, omemoBlocked: failure instanceof TextOmemoUnavailable, held: holdAfter(failure) }

  if (failure instanceof KeysElsewhere && wasFound) return { item: { ...before, nextAt: Infinity } } // the other tab has it
  if (failure instanceof TextOmemoTrustRequired || failure instanceof ReaderAway)
    return hasNews
      ? { item: { ...item, held: undefined, nextAt: now } }
      : { item: { ...item, error }, tells: 'onTrustPending' }
  if (failure instanceof ConnectionChanged || (!online && !wasWritten(failure)))
    return { item: { ...item, held: before.held, nextAt: now, error } } // what it waits for hasn't changed
  if (item.held) {
    const waiting = noteWait(item, error, now, rand)
    return { item: hasNews ? { ...waiting, nextAt: now } : waiting, tells: 'onRetryLater' }
  }
  if (failure instanceof DeliveryRefused || failure instanceof KeysElsewhere)
    return { item: { ...item, error, failed: true, nextAt: Infinity }, tells: 'onFailed' }
  const noted = noteFailure(item, error, now, rand)
  if (noted.failed) return { item: noted, tells: 'onFailed' }
  // The next connection starts with this message, without a pause.
  return { item: failure instanceof DeliveryUnconfirmed ? { ...noted, nextAt: now } : noted, tells: 'onRetryLater' }
}
