import { placePage } from '@/core/places/messagePlaces'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isUnsent } from '@/core/session/messageMerge'
import { placeOf } from '@/core/session/messageOrder'
import { assignedId } from '@/core/session/sameMessage'
import { messagesWith } from '@/core/session/storedMessages'

/** The archive's times are no finer. */
const SECOND_MS = 1000

/**
 * Places what is read oldest first: below all that was read before, and above what came live and wasn't read yet. A
 * message that came late live stands below newer ones until then.
 */
export interface ForwardPlaces {
  /** To be told of each page before its texts are placed, also of what isn't a text. */
  noteRead: (archiveIds: readonly string[]) => void
  place: (chat: string, texts: readonly ChatMessage[]) => ChatMessage[]
}

/** `begins`: what was said until then has been read before. */
export function createForwardPlaces(account: string, begins: number): ForwardPlaces {
  const read = new Set<string>()
  const readTo = new Map<string, number>()
  const nextSecond = begins - (begins % SECOND_MS) + SECOND_MS

  const endOfKnown = (list: readonly ChatMessage[]) => {
    // Lines about calls are in no archive: after a reload they are there before all texts.
    const last = list.findLast((message) => message.ts < nextSecond && !message.callEvent && !isUnsent(message))
    return last ? placeOf(last) : 0
  }
  /** What was said before the page never comes after it: a server that was set back has lost it. */
  const nextUnread = (list: readonly ChatMessage[], after: number, pageBegins: number) => {
    const next = list.find((message) => {
      const mayCome = placeOf(message) > after && message.ts > pageBegins - 2 * SECOND_MS
      const id = mayCome ? assignedId(message, account) : undefined
      return id !== undefined && !read.has(id)
    })
    return next ? placeOf(next) : Infinity
  }
  return {
    noteRead: (archiveIds) => {
      for (const id of archiveIds) read.add(id)
    },
    place: (chat, texts) => {
      const list = messagesWith(chat)
      const after = readTo.get(chat) ?? endOfKnown(list)
      const placed = placePage(list, texts, { after, before: nextUnread(list, after, texts[0]?.ts ?? 0) })
      readTo.set(chat, placed.at(-1)?.place ?? after)
      return placed
    },
  }
}
