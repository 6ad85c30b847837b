import { bareJid, conversationKey } from '@/core/jid'
import { serverNow } from '@/core/serverTime'
import { type ChatMessage, isWhisper } from '@/core/session/chatMessage'
import { findByAnyId, findSameIdentity } from '@/core/session/messageIndex'
import type { Identified } from '@/core/session/messageOrder'
import { assignedId, findMeant } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'

/** The loaded messages of the signed-in account's chat with the peer, in message order. */
export function messagesWith(peer: string): readonly ChatMessage[] {
  const { jid, messages } = useSession.getState()
  return (jid && messages[conversationKey(jid, peer)]) || []
}

/** The message that a stanza names. */
export const findStoredMessage = (peer: string, id: string): ChatMessage | undefined =>
  findMeant(messagesWith(peer), peer, id)

/** A message as it is now: its author may have corrected or deleted it since it was pressed, or its answer begun. */
export const asItStands = <Seen extends Identified>(chat: string, message: Seen): Seen | ChatMessage =>
  findSameIdentity(messagesWith(chat), message) ?? message

/**
 * What to call a message before the others in its chat. Senders choose their ids: where a group has two messages under
 * one, only its own id tells which is meant.
 */
export function idForOthers(chat: string, message: Identified): string {
  const list = messagesWith(chat)
  const stored = findSameIdentity(list, message)
  // The others don't have it: under the id that its sender chose they may have the text of somebody else.
  if (stored && isWhisper(stored)) return `private-${message.id}`
  const chosen = stored?.originId ?? message.id
  const isUnique = chosen === message.id && findByAnyId(list, chosen).length < 2
  return (!isUnique && stored && assignedId(stored, bareJid(chat))) || message.id
}

/** How far a clock may be off, against a message that its sender dated into the future. */
const MAX_CLOCK_LAG_MS = 60 * 60 * 1000

/** The time of a message said now. The archive's times are the server's: on a slow clock it would stand above them. */
export function timeOfNew(peer: string, saidAt = serverNow()): number {
  const lastTs = messagesWith(peer).at(-1)?.ts ?? 0
  const lag = lastTs - serverNow()
  return lag >= 0 && lag < MAX_CLOCK_LAG_MS ? lastTs + 1 : saidAt
}
