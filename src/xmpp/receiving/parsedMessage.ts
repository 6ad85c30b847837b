import type { ChatMessage, StanzaId } from '@/core/session/chatMessage'

export interface ParseOptions {
  /** The account's bare JID. */
  meBare: string
  /** The user's own message, sent from another device. */
  forceMine?: boolean
  /** The own nick in the room. */
  mucNick?: string
  /** Of a message that comes live, when it arrived: decrypting it may take a while. */
  arrivedAt?: number
  /** Of any other, its time in the archive, or in the history that a room repeats. */
  archiveTs?: number
  /** The message's id in the archive, which archived stanzas don't contain. */
  archiveId?: StanzaId
  /** From a page of the past: used keys and failures are expected. */
  historyReplay?: boolean
  /** What was missed is read anew, perhaps with other keys: a failure must not reset sessions. */
  preserveSessionOnFailure?: boolean
  /** For archive reads, which parse a recovered message again once its page is stored; true when it was taken. */
  deferRecoveryReplacement?(parseAgain: () => Promise<Reading>): boolean
}

/** A chat message, readable or not, or an authenticated change of one. */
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

/** The result of parsing a message. */
export type Reading = ParsedMessage | NotShown

export type NotShown =
  /** Nothing to show: it was meant for the program, which has handled it, or for nobody. */
  | { kind: 'consumed' }
  /** An own message that can't be decrypted again, but is stored readable: `msg`. */
  | { kind: 'known'; msg: ChatMessage }
  /** Somebody else's old message, which can't be decrypted on this device and isn't shown. */
  | { kind: 'closed'; msg: ChatMessage }
  /** It couldn't be decrypted now, but may be when it is read again. */
  | { kind: 'blocked' }

export const CONSUMED: NotShown = { kind: 'consumed' }
