import { observableStore } from '@/core/observableStore'
import type { MessageChange, OutboxPhase } from '@/xmpp/outbox/outboxItems'

/** A deletion or an edit that others don't know of yet. */
export interface WaitingChange {
  /** Its own id in the queue. */
  id: string
  change: Exclude<MessageChange, { kind: 'reactions' }>
  phase: OutboxPhase
  error?: string
}

/** Always the same, so that a list needn't be drawn anew. */
export const NO_CHANGES: Record<string, WaitingChange> = {}

interface OutboxPhases {
  phase: Record<string, OutboxPhase>
  /** Ids of messages that may be sent once without encryption. */
  plaintextCandidates: Record<string, true>
  /** Messages that wait for a trust decision: recipient by message id. */
  trustPending: Record<string, string>
  /** By the id of the own message that they are about. */
  changes: Record<string, WaitingChange>
}

/** What the chat screens know of the queue, replaced whole after each of its changes. */
export const useTextOutbox = observableStore<OutboxPhases>(() => ({
  phase: {},
  plaintextCandidates: {},
  trustPending: {},
  changes: NO_CHANGES,
}))
