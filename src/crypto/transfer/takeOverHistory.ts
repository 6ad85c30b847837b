import type { ChatMessage } from '@/core/session/chatMessage'
import { importHistory } from '@/xmpp/history/localHistory'

/**
 * Merges conversations that another device of the account kept, sealed by it. That proves who wrote the account's own
 * texts, so they may take the place of copies from the archive that this device can't open.
 */
export function takeOverHistory(account: string, chats: Record<string, ChatMessage[]>) {
  const proven = (message: ChatMessage): ChatMessage =>
    message.mine && message.encrypted && message.from === account && !message.authenticatedSender
      ? { ...message, authenticatedSender: account }
      : message
  return importHistory(Object.fromEntries(Object.entries(chats).map(([key, list]) => [key, list.map(proven)])))
}
