import { useDeferredValue, useEffect, useMemo, useState } from 'react'
import { useChatScreen } from '@/chat/chatScreenStore'
import { messageMatchesQuery } from '@/chat/list/messageSearch'
import type { SearchTarget } from '@/chat/messages/useListScroll'
import { bareJid, sameBareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { contactOf } from '@/core/session/contactOf'
import { messageIdentity } from '@/core/session/messageOrder'
import { useSession } from '@/core/session/sessionStore'
import { untilSession } from '@/core/session/untilSession'
import { loadOlderChatHistory } from '@/xmpp/archive/chatHistoryPages'

const TYPING_MS = 500
/** Of forty texts. A word that nobody wrote mustn't fetch the years of a busy family; the search says how far it went. */
const MOST_PAGES = 100
const PAGE_MS = 30_000

async function readOlderPages(peer: string, isWanted: () => boolean): Promise<void> {
  const isRead = () => useSession.getState().mamLoading[bareJid(peer)] !== true
  for (let page = 0; page < MOST_PAGES; page++) {
    await untilSession(isRead, PAGE_MS) // whoever scrolls up reads pages too
    if (!isWanted() || (!(await loadOlderChatHistory(peer)) && isRead())) return
  }
}

/** While nothing is found, the archive's older pages come, one by one. Answers whether any are still awaited. */
function useOlderPages(peer: string, wanted: boolean): boolean {
  const [ended, setEnded] = useState(false)
  useEffect(() => {
    if (!wanted) return
    let stopped = false
    const timer = setTimeout(async () => {
      await readOlderPages(peer, () => !stopped)
      if (!stopped) setEnded(true)
    }, TYPING_MS)
    return () => {
      stopped = true
      clearTimeout(timer)
      setEnded(false)
    }
  }, [peer, wanted])
  return wanted && !ended
}

export interface ChatSearch {
  query: string
  /** How many messages were found. */
  count: number
  /** Place of the one on show, from 0. */
  selected: number
  /** Older messages are still looked through. */
  looking: boolean
  /** Time of the oldest message that was looked at, unless it's the chat's first one. */
  since?: number
  target: SearchTarget | null
}

/** What the search in the open chat found, and the message that it should show. */
export function useChatSearch(account: string, peer: string, messages: readonly ChatMessage[]): ChatSearch {
  const typed = useChatScreen((screen) => screen.chatSearchQuery)
  const query = useDeferredValue(typed)
  const index = useChatScreen((screen) => screen.chatSearchIndex)
  const asked = useChatScreen((screen) => screen.searchTarget)
  const hits = useMemo(
    () => (query.trim() ? messages.filter((message) => messageMatchesQuery(message, query)).map(messageIdentity) : []),
    [messages, query],
  )
  const selected = Math.min(index, hits.length - 1)
  // Finds of the words before, or of a search just closed, would lead back to their first one.
  const messageKey = typed === query ? hits[selected] : undefined
  const target = useMemo<SearchTarget | null>(() => {
    if (messageKey !== undefined) return { messageKey, requestId: index }
    return asked && sameBareJid(asked.account, account) && sameBareJid(asked.peer, peer) ? asked : null
  }, [messageKey, index, asked, account, peer])
  const isAll = contactOf(peer)?.mamComplete === true
  const looking = useOlderPages(peer, !isAll && query.trim().length > 1 && hits.length === 0)
  const since = isAll ? undefined : messages[0]?.ts
  return { query, count: hits.length, selected, looking, since, target }
}
