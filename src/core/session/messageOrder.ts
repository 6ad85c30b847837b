import { bareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { sortedPlace } from '@/core/sortedPlace'

export type Identified = Pick<ChatMessage, 'id' | 'from' | 'mine' | 'mucNick'>

/** One message per identity in a conversation: the same id from two people stays two messages. */
export const messageIdentity = (message: Identified): string =>
  `${message.mine ? 'me' : message.mucNick || message.from || '?'} ${message.id}`

/** Places between two neighbouring milliseconds: room for texts that the archive knows between others. */
export const PLACE_STEP = 1024

/** Records of earlier versions stand by their times. */
export const placeOf = ({ place, ts }: ChatMessage): number => place ?? (Number.isFinite(ts) ? ts * PLACE_STEP : 0)

/**
 * By place, then by identity, so that every device shows the same order. Where many texts had to be squeezed between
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
export const placeOfMessage = (messages: readonly ChatMessage[], message: ChatMessage): number =>
  sortedPlace(messages, message, (a, b) => compareMessages(a, b) || 1)

/** Two records of one message, such as the live and the archived copy. */
export const isSameMessage = (a: ChatMessage, b: ChatMessage): boolean =>
  a.id === b.id &&
  a.mine === b.mine &&
  Boolean(a.from && b.from && a.to && b.to) &&
  bareJid(a.from) === bareJid(b.from) &&
  bareJid(a.to) === bareJid(b.to) &&
  (a.mucNick ?? '') === (b.mucNick ?? '')

/** Element id of the message's row. */
export const messageDomId = (message: ChatMessage): string =>
  `msg-${messageIdentity(message).replace(/[^A-Za-z0-9_-]+/g, '_')}`
