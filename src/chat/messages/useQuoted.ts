import { useEffect, useEffectEvent, useState } from 'react'
import { flushSync } from 'react-dom'
import { perAccount } from '@/core/account/perAccount'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findQuoted } from '@/core/session/sameMessage'
import { messagesWith } from '@/core/session/storedMessages'
import { readOlderPages } from '@/xmpp/archive/chatHistoryPages'

/** For words alone. What a chat's answers mean mostly stands a little further up; what was deleted never comes. */
const PAGES_UNASKED = 3
/** Of forty texts, for whoever wants to go there. His next press goes on. */
const PAGES_ASKED = 25
/** With these he turns to something else. The second half of a double press isn't among them: nobody hears it. */
const TURNS = ['wheel', 'pointercancel', 'click', 'keydown']

/** How many pages each chat has read unasked. */
const unasked = perAccount(() => new Map<string, number>())

const isQuotedHere = (peer: string, { replyToId = '', replyToFrom }: ChatMessage) =>
  findQuoted(messagesWith(peer), replyToId, replyToFrom) !== undefined

/**
 * A page without a history of its own has a chat's newest messages only, and an answer from the archive brings none of
 * the words that it quotes. They come with older pages: a few for what is on show, and more for whoever presses a quote.
 * `goTo` answers whether the quoted message is here.
 */
export function useQuoted(peer: string, shown: readonly ChatMessage[], goTo: (answer: ChatMessage) => boolean) {
  const lacksWords = shown.some((each) => each.replyToId && !each.replyToBody && !isQuotedHere(peer, each))
  useEffect(() => {
    if (!lacksWords) return
    let stopped = false
    const mayRead = () => {
      const pages = unasked().get(peer) ?? 0
      if (stopped || pages >= PAGES_UNASKED) return false
      unasked().set(peer, pages + 1)
      return true
    }
    void readOlderPages(peer, PAGES_UNASKED, mayRead)
    return () => {
      stopped = true
    }
  }, [peer, lacksWords])

  const [sought, seek] = useState<ChatMessage>()
  const showSought = useEffectEvent(goTo)
  useEffect(() => {
    if (!sought) return
    const seeking = new AbortController()
    const { signal } = seeking
    for (const turn of TURNS) addEventListener(turn, () => seek(undefined), { capture: true, passive: true, signal })
    void readOlderPages(peer, PAGES_ASKED, () => !signal.aborted && !isQuotedHere(peer, sought)).then(() => {
      if (signal.aborted) return
      flushSync(() => seek(undefined)) // and draws what has come
      showSought(sought)
    })
    return () => seeking.abort()
  }, [peer, sought])

  return (answer: ChatMessage) => seek(goTo(answer) ? undefined : answer)
}
