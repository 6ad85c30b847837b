import { observableStore } from '@/core/observableStore'
import type { OutboxPhase } from '@/xmpp/outbox/outboxItems'

interface OutboxPhases {
  phase: Record<string, OutboxPhase>
  /** Ids of messages that may be sent once without encryption. */
  plaintextCandidates: Record<string, true>
  /** Messages that wait for a trust decision: recipient by message id. */
  trustPending: Record<string, string>
}

/** What the chat screens know of the queue, replaced whole after each of its changes. */
export const useTextOutbox = observableStore<OutboxPhases>(() => ({
  phase: {},
  plaintextCandidates: {},
  trustPending: {},
}))
