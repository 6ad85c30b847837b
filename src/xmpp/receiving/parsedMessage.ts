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
  deferRecoveryReplacement?(parseAgain: () => Promise<Reading>): boolean
}

/** Something a person said, also where it stays locked, or an authenticated change of it. */
export interface ParsedMessage {
  kind: 'text' | 'action'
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

/** What a message turned out to be. */
export type Reading =
  | ParsedMessage
  /** For the program, which has taken it, or for nobody. */
  | { kind: 'consumed' }
  /** An own text that doesn't open again: this readable copy is there already. */
  | { kind: 'known'; msg: ChatMessage }
  /** Somebody's text of the past that doesn't open on this device, and gets no bubble. */
  | { kind: 'closed'; msg: ChatMessage }
  /** It didn't open now, but may when it is read again. */
  | { kind: 'blocked' }
