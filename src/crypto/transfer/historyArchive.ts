import { NS } from '@/core/namespaces'
import type { ChatMessage } from '@/core/session/chatMessage'
import type { ChatKind } from '@/core/session/contact'

export const HISTORY_TRANSFER_NS = NS.HISTORY_TRANSFER
/** How long a code holds. */
export const HISTORY_RECEIVE_TIMEOUT_MS = 600_000

export interface ArchivedChat {
  /** As the sending device calls the other party. */
  name?: string
  kind?: ChatKind
  messages: ChatMessage[]
}

/** What one device hands to another of the same account. The key order is that of the archive. */
export interface HistoryTransferArchive {
  v: 1
  account: string
  exportedAt: number
  chats: Record<string, ArchivedChat>
}

/** The party of a conversation that isn't the account; in the conversation with oneself the account. */
export const otherParty = (account: string, chatKey: string): string =>
  chatKey.split('|').find((party) => party !== account) ?? account
