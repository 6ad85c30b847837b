import { observableStore } from '@/core/observableStore'
import { connectionOperations, initialSession } from '@/core/session/connection'
import { contactOperations } from '@/core/session/contacts'
import { messageOperations } from '@/core/session/messages'
import { receiptOperations } from '@/core/session/receipts'
import { roomOperations } from '@/core/session/rooms'
import type { SessionState } from '@/core/session/sessionState'

/** What the signed-in account sees now. Screens select from it; only its operations change it. */
export const useSession = observableStore<SessionState>((set, get) => ({
  ...initialSession,
  ...connectionOperations(set, get),
  ...contactOperations(set, get),
  ...roomOperations(set, get),
  ...messageOperations(set, get),
  ...receiptOperations(set, get),
}))
