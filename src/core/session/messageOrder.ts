import type { ChatMessage } from '@/core/session/chatMessage'
import { sortedIndex } from '@/core/sortedIndex'

export type Identified = Pick<ChatMessage, 'id' | 'from' | 'mine' | 'mucNick'>

/** Who said it, as its row and its name in the chat tell. */
export const senderOf = ({ mine, mucNick, from }: Omit<Identified, 'id'>): string =>
  mine ? 'me' : mucNick || from || '?'

/** One message per identity in a conversation: the same id from two people stays two messages. */
export const messageIdentity = (message: Identified): string => `${senderOf(message)} ${message.id}`

/** Places between two neighbouring milliseconds: room for messages that the archive knows between others. */
export const PLACE_STEP = 1024

/** Records of earlier versions stand by their times. */
export const placeOf = ({ place, ts }: ChatMessage): number => place ?? (Number.isFinite(ts) ? ts * PLACE_STEP : 0)

/**
 * By place, then by identity, so that every device shows the same order. Where many messages had to be squeezed between
 * two neighbours, they may share a place: then their times decide.
 */
export function compareMessages(a: ChatMessage, b: ChatMessage): number {
  const difference = placeOf(a) - placeOf(b) || a.ts - b.ts
  if (difference) return difference
  const left = messageIdentity(a)
  const right = messageIdentity(b)
  return left < right ? -1 : left > right ? 1 : 0
}

/** Where the message stands in an ordered list, or would stand if it hadn't been deleted. */
export const indexOfMessage = (messages: readonly ChatMessage[], message: ChatMessage): number =>
  sortedIndex(messages, message, (a, b) => compareMessages(a, b) || 1)

/** Element id of the message's row. */
export const messageDomId = (message: ChatMessage): string =>
  `msg-${messageIdentity(message).replace(/[^A-Za-z0-9_-]+/g, '_')}`
