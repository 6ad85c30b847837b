import type { ChatMessage, StanzaId } from '@/core/session/chatMessage'

/**
 * Why a message is read. That decides what becomes of one that doesn't open:
 *
 * | Occasion | It is read because                                      | If it doesn't open                                    |
 * | -------- | ------------------------------------------------------- | ----------------------------------------------------- |
 * | live     | it has just come                                        | it is shown closed, and its sender's session repaired |
 * | missed   | the archive tells of it, or a room repeats it           | likewise                                              |
 * | again    | so too, but perhaps it was read before, with other keys | likewise, but it never replaces that session itself   |
 * | past     | it is on a page of one chat, also with a group's news   | only the user's own is shown, and what he must allow  |
 *
 * A page without a local history also shows what never had a key for this device, see `isToldAgain`.
 */
export type Occasion = 'live' | 'missed' | 'again' | 'past'

export interface ParseOptions {
  /** Why it is read. */
  occasion: Occasion
  /** When it came live, since decrypting it may take a while; of any other, its time in the archive. */
  at?: number
  /** The account's bare JID. */
  meBare: string
  /** The user's own message, sent from another device. */
  forceMine?: boolean
  /** The own nick in the room. */
  mucNick?: string
  /** The message's id in the archive, which archived stanzas don't contain. */
  archiveId?: StanzaId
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
  /** Somebody else's old message, which can't be decrypted on this device. A body tells that it never had a key for it. */
  | { kind: 'closed'; msg: ChatMessage }
  /** It couldn't be decrypted now, but may be when it is read again. */
  | { kind: 'blocked' }

export const CONSUMED: NotShown = { kind: 'consumed' }
