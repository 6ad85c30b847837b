import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIds, replaceMessages } from '@/core/session/messageIndex'
import { findQuoted } from '@/core/session/sameMessage'

export const DELETED = 'Сообщение удалено'

/** The list without the words of deleted messages in the answers to them, which would go on telling them. */
export function withoutQuotes(list: ChatMessage[], gone: ReadonlySet<ChatMessage>): ChatMessage[] {
  const ids = new Set([...gone].flatMap(messageIds))
  const quotesOne = ({ replyToId = '', replyToFrom }: ChatMessage) => {
    const quoted = ids.has(replyToId) && findQuoted(list, replyToId, replyToFrom)
    return quoted && gone.has(quoted)
  }
  const answers = list.filter((answer) => answer.replyToBody && !gone.has(answer) && quotesOne(answer))
  return replaceMessages(list, new Map(answers.map((answer) => [answer, { ...answer, replyToBody: DELETED }])))
}
