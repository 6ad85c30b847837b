import { conversationKey } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findByAnyId } from '@/core/session/messageIndex'
import { useSession } from '@/core/session/sessionStore'

/** The loaded messages of the signed-in account's chat with the peer, in message order. */
export function messagesWith(peer: string): readonly ChatMessage[] {
  const { jid, messages } = useSession.getState()
  return (jid && messages[conversationKey(jid, peer)]) || []
}

/** The message that carries the id in any of its forms. */
export const findStoredMessage = (peer: string, id: string): ChatMessage | undefined =>
  findByAnyId(messagesWith(peer), id)[0]
