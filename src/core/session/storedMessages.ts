import { conversationKey } from '@/core/jid'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findByAnyId } from '@/core/session/messageIndex'
import { useSession } from '@/core/session/sessionStore'

/** The loaded messages of the signed-in account's chat with the peer, in message order. */
export function messagesWith(peer: string): readonly ChatMessage[] {
  const { jid, messages } = useSession.getState()
  return (jid && messages[conversationKey(jid, peer)]) || []
}

/** The message that a stanza names: the one with exactly that id, else one that carries it in another form. */
export function findStoredMessage(peer: string, id: string): ChatMessage | undefined {
  const named = findByAnyId(messagesWith(peer), id)
  return named.find((message) => message.id === id) ?? named[0]
}

/** How far a clock may be off, against a message that its sender dated into the future. */
const MAX_CLOCK_LAG_MS = 60 * 60 * 1000

/** The time of a message said now. The archive's times are the server's: on a slow clock it would stand above them. */
export function timeOfNew(peer: string, saidAt = serverNow()): number {
  const lastTs = messagesWith(peer).at(-1)?.ts ?? 0
  const lag = lastTs - serverNow()
  return lag >= 0 && lag < MAX_CLOCK_LAG_MS ? lastTs + 1 : saidAt
}
