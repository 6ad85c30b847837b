import { useDeferredValue, useMemo } from 'react'
import { useChatScreen } from '@/chat/chatScreenStore'
import { messageMatchesQuery } from '@/chat/list/messageSearch'
import type { SearchTarget } from '@/chat/messages/useListScroll'
import { sameBareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIdentity } from '@/core/session/messageOrder'

/** What the search in the open chat found, and the message that it should show. */
export function useChatSearch(account: string, peer: string, messages: readonly ChatMessage[]) {
  const query = useDeferredValue(useChatScreen((screen) => screen.chatSearchQuery))
  const index = useChatScreen((screen) => screen.chatSearchIndex)
  const asked = useChatScreen((screen) => screen.searchTarget)
  const hits = useMemo(
    () => (query.trim() ? messages.filter((message) => messageMatchesQuery(message, query)).map(messageIdentity) : []),
    [messages, query],
  )
  const selected = Math.min(index, hits.length - 1)
  const messageKey = hits[selected]
  const target = useMemo<SearchTarget | null>(() => {
    if (messageKey !== undefined) return { messageKey, requestId: index }
    return asked && sameBareJid(asked.account, account) && sameBareJid(asked.peer, peer) ? asked : null
  }, [messageKey, index, asked, account, peer])
  return { query, count: hits.length, selected, target }
}
