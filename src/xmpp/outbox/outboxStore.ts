import { observableStore } from '@/core/observableStore'
import type { OutboxPhase } from '@/xmpp/outbox/outboxItems'

interface OutboxPhases {
  phase: Record<string, OutboxPhase>
  /** Ids of texts that may go out once without encryption. */
  plaintextCandidates: Record<string, true>
  /** Recipient by id of the texts that wait for a trust decision. */
  trustPending: Record<string, string>
}

/** What the chat screens know of the queue, replaced whole after each of its changes. */
export const useTextOutbox = observableStore<OutboxPhases>(() => ({
  phase: {},
  plaintextCandidates: {},
  trustPending: {},
}))
