import { isAuthor } from '@/chat/messages/messageElements'
import { senderOf } from '@/chat/messages/listModel'
import { bareJid, jidResource, sameBareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findByAnyId } from '@/core/session/messageIndex'

interface QuoteContext {
  account: string
  peer: string
  peerName: string
  isRoom: boolean
}

const UNKNOWN = 'сообщение'

/** Who wrote a quoted message, as its quote says. */
export function replyAuthorLabel(author: string, { account, peer, peerName, isRoom }: QuoteContext): string {
  const address = author.trim()
  if (!address) return UNKNOWN
  const bare = bareJid(address)
  if (sameBareJid(bare, account)) return 'Вы'
  const nick = isRoom && jidResource(address).trim()
  if (nick) return nick
  if (peerName && sameBareJid(bare, peer)) return peerName
  return bare.split('@', 1)[0] || UNKNOWN
}

/** The message that a quote means, as long as it is loaded. */
export function findQuoted(messages: readonly ChatMessage[], id: string, author = ''): ChatMessage | undefined {
  const found = findByAnyId(messages, id)
  return found.find((message) => isAuthor(author, senderOf(message), message.from)) ?? found[0]
}
