import type { ChatMessage } from '@/core/session/chatMessage'

/**
 * Who may have read an own text only before it was edited. A read mark doesn't tell which words were there: whoever has
 * read or written something since the edit knows the new ones.
 */
export function readersInDoubt(
  { mine, readBy = [], editedAt }: ChatMessage,
  chat: readonly ChatMessage[] = [],
): string[] {
  if (!mine || !editedAt || readBy.length === 0) return []
  const since = chat.slice(chat.findLastIndex(({ ts }) => ts <= editedAt) + 1)
  return readBy.filter((nick) => !since.some((newer) => newer.mucNick === nick || newer.readBy?.includes(nick)))
}
