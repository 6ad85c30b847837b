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
  /** `messageIdentity` of what was deleted there, and of the stanzas that did so. Earlier versions don't tell. */
  deleted?: readonly string[]
  /** Of a room: who belongs to it, and who was refused. */
  people?: Readonly<Record<string, string>>
}

/** What one device hands to another of the same account. The key order is that of the archive. */
export interface HistoryTransferArchive {
  v: 1
  account: string
  exportedAt: number
  chats: Record<string, ArchivedChat>
  /** Only the last messages: the sending page couldn't read the others. Earlier versions don't tell. */
  partial?: true
}

/** What both sides read about a partial archive. */
export const ONLY_THE_LAST =
  'Это только последние сообщения: остальные старое устройство не смогло прочитать с сервера. Повторите перенос, когда связь станет лучше. Всё целиком переносит и файл: «Сохранить переезд» на старом устройстве.'
