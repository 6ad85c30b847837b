import type { ChatMessage, StanzaId } from '@/core/session/chatMessage'

export interface ParseOptions {
  /** The account's bare JID. */
  meBare: string
  /** The user's own message, sent from another device. */
  forceMine?: boolean
  /** The own nick in the room. */
  mucNick?: string
  /** It comes this moment, not from an archive or a room's history. */
  live?: boolean
  /** When a live message came in: opening it may take its time. */
  arrivedAt?: number
  /** The archive's time of the message. */
  archiveTs?: number
  /** The archive's id of the message: archived stanzas don't carry it themselves. */
  archiveId?: StanzaId
  /** From a history page: spent keys and failures are expected. */
  historyReplay?: boolean
  /** A failure must not reset sessions. */
  preserveSessionOnFailure?: boolean
  /** Archive reads parse a recovery replacement again once their page is stored; true when taken. */
  deferRecoveryReplacement?(parseAgain: () => Promise<ParsedMessage | null>): boolean
  /** The message was for the program and did its work. */
  onControlConsumed?(): void
  /** An own text that didn't open is already there, readable. */
  onKnownOwnCopy?(copy: ChatMessage): void
  /** Somebody's text of the past doesn't open on this device, and gets no bubble. */
  onClosed?(closed: ChatMessage): void
  onSignalBlocked?(): void
}

export interface ParsedMessage {
  msg: ChatMessage
  /** An authenticated edit. */
  correction?: { replaceId: string }
  /** An authenticated retraction. */
  retraction?: { targetId: string }
  stanzaId?: string
  wantsReceipt: boolean
  wantsMarkable: boolean
  fullFrom: string
}
