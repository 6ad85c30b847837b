import { observableStore } from '@/core/observableStore'
import type { Lack, MessageChange, OutboxPhase } from '@/xmpp/outbox/outboxItems'

/** A deletion or an edit that others don't know of yet. */
export interface WaitingChange {
  /** Its own id in the queue. */
  id: string
  change: Exclude<MessageChange, { kind: 'reactions' }>
  phase: OutboxPhase
  error?: string
}

export type StuckPhase = 'failed' | Exclude<Lack, 'keys'>

/**
 * A table by message ids. Whoever wrote a message chose its id: one like "constructor" must find nothing that every
 * object has.
 */
export const byMessage = <T>(entries: readonly (readonly [string, T])[] = []): Record<string, T> =>
  Object.assign(Object.create(null) as Record<string, T>, Object.fromEntries(entries))

/** Always the same, so that a list needn't be drawn anew. */
export const NO_CHANGES = byMessage<WaitingChange>()

interface OutboxPhases {
  phase: Record<string, OutboxPhase>
  /** Ids of messages that may be sent once without encryption. */
  plaintextCandidates: Record<string, true>
  /** Messages that wait for a trust decision: recipient by message id. */
  trustPending: Record<string, string>
  /** Chats with something that no connection alone brings to its reader: it has failed, or waits for somebody. */
  stuck: Record<string, StuckPhase>
  /** By the id of the own message that they are about. */
  changes: Record<string, WaitingChange>
}

/** What the chat screens know of the queue, replaced whole after each of its changes. */
export const useTextOutbox = observableStore<OutboxPhases>(() => ({
  phase: byMessage(),
  plaintextCandidates: byMessage(),
  trustPending: byMessage(),
  stuck: {},
  changes: NO_CHANGES,
}))
