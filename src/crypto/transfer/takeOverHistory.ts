import type { ChatMessage } from '@/core/session/chatMessage'
import { noteDecision } from '@/xmpp/archive/readAgain'
import { importHistory } from '@/xmpp/history/localHistory'

/**
 * Merges chats from another device of the account, which encrypted them. That proves who wrote the account's own
 * messages, so they may replace copies from the archive that this device can't decrypt.
 */
export function takeOverHistory(account: string, chats: Record<string, ChatMessage[]>) {
  const proven = (message: ChatMessage): ChatMessage =>
    message.mine && message.encrypted && message.from === account && !message.authenticatedSender
      ? { ...message, authenticatedSender: account }
      : message
  const outcome = importHistory(Object.fromEntries(Object.entries(chats).map(([key, list]) => [key, list.map(proven)])))
  noteDecision() // some may have waited there for one that was made here, or comes with the same backup
  return outcome
}
