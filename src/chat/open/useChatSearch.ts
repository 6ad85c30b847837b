import { useDeferredValue, useEffect, useMemo, useState } from 'react'
import { useChatScreen } from '@/chat/chatScreenStore'
import { messageMatchesQuery } from '@/chat/list/messageSearch'
import type { SearchTarget } from '@/chat/messages/useListScroll'
import { sameBareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { contactOf } from '@/core/session/contactOf'
import { indexOfMessage, messageIdentity } from '@/core/session/messageOrder'
import { readOlderPages } from '@/xmpp/archive/chatHistoryPages'

const TYPING_MS = 500
/** Of forty texts. A word that nobody wrote mustn't fetch the years of a busy family; the search says how far it went. */
const MOST_PAGES = 100

/** While it's wanted, the archive's older pages come, one by one. Answers whether any are still awaited. */
function useOlderPages(peer: string, wanted: boolean, delay: number): boolean {
  const [ended, setEnded] = useState(false)
  useEffect(() => {
    if (!wanted) return
    let stopped = false
    const timer = setTimeout(async () => {
      await readOlderPages(peer, MOST_PAGES, () => !stopped)
      if (!stopped) setEnded(true)
    }, delay)
    return () => {
      stopped = true
      clearTimeout(timer)
      setEnded(false)
    }
  }, [peer, wanted, delay])
  return wanted && !ended
}

/** The find on show. It stays when others come before it. */
interface Choice {
  query: string
  message: ChatMessage
  /** Grows with each step, also to the same find: whoever had scrolled away comes back. */
  steps: number
  /** Whether the user wants the one before it, which isn't here yet, or has learnt that there is none. */
  older?: 'awaited' | 'none'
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
  /** To the next find or the one before. Before the oldest one the archive is asked. */
  step: (by: 1 | -1) => void
}

/** What the search in the open chat found, and the message that it should show. */
export function useChatSearch(account: string, peer: string, messages: readonly ChatMessage[]): ChatSearch {
  const typed = useChatScreen((screen) => screen.chatSearchQuery)
  const query = useDeferredValue(typed)
  const asked = useChatScreen((screen) => screen.searchTarget)
  const hits = useMemo(
    () => (query.trim() ? messages.filter((message) => messageMatchesQuery(message, query)) : []),
    [messages, query],
  )
  const count = hits.length
  const [choice, choose] = useState<Choice>()
  const chosen = choice?.query === query ? choice : undefined
  const selected = Math.min(chosen ? indexOfMessage(hits, chosen.message) : 0, count - 1)
  const steps = choice?.steps ?? 0
  const select = (index: number) => choose({ query, message: hits[index]!, steps: steps + 1 })

  const isAll = contactOf(peer)?.mamComplete === true
  const wantsOlder = count ? chosen?.older === 'awaited' : query.trim().length > 1
  const looking = useOlderPages(peer, !isAll && wantsOlder, count ? 0 : TYPING_MS)
  // While rendering, so that no frame shows another find.
  if (choice && !query) choose(undefined)
  else if (count && !chosen) select(0)
  else if (chosen?.older === 'awaited' && selected > 0) select(selected - 1)
  else if (chosen?.older === 'awaited' && !looking) choose({ ...chosen, older: 'none' })

  // Finds of the words before, or of a search just closed, would lead back to their first one.
  const found = typed === query ? hits[selected] : undefined
  const messageKey = found && messageIdentity(found)
  const target = useMemo<SearchTarget | null>(() => {
    if (messageKey !== undefined) return { messageKey, requestId: steps }
    return asked && sameBareJid(asked.account, account) && sameBareJid(asked.peer, peer) ? asked : null
  }, [messageKey, steps, asked, account, peer])
  const since = isAll ? undefined : messages[0]?.ts
  const step = (by: 1 | -1) => {
    if (!chosen || !count) return
    if (by < 0 && selected === 0 && !isAll && chosen.older !== 'none') choose({ ...chosen, older: 'awaited' })
    else select((selected + by + count) % count)
  }
  return { query, count, selected, looking, since, target, step }
}
