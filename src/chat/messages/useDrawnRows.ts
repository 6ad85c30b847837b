import { useState } from 'react'
import type { ChatMessage } from '@/core/session/chatMessage'
import { compareMessages } from '@/core/session/messageOrder'
import { sortedPlace } from '@/core/sortedPlace'

const FIRST_ROWS = 150
const MORE_ROWS = 60
/** Rows above a message that is jumped to, so that the view can stand on it. */
const ROWS_ABOVE = 30

/** Where the message stands, or would stand if it hadn't been deleted. */
const placeOf = (messages: readonly ChatMessage[], message: ChatMessage) =>
  sortedPlace(messages, message, (a, b) => compareMessages(a, b) || 1)

/**
 * A long chat is drawn from its newest end, and further back only as the view gets there. The oldest drawn message is
 * remembered and not its place, which moves with every page from the archive.
 */
export function useDrawnRows(messages: readonly ChatMessage[]) {
  const [oldest, setOldest] = useState<ChatMessage>()
  const first = oldest ? placeOf(messages, oldest) : Math.max(0, messages.length - FIRST_ROWS)
  if (!oldest && messages.length) setOldest(messages[first])

  const drawFrom = (index: number) => setOldest(messages[Math.max(0, index)])
  return {
    /** Index of the oldest drawn message. */
    first,
    drawMore: () => drawFrom(first - MORE_ROWS),
    drawBackTo: (index: number) => drawFrom(index - ROWS_ABOVE),
  }
}
