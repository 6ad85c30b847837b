import { useState } from 'react'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findSameIdentity } from '@/core/session/messageIndex'
import { messageIdentity, indexOfMessage } from '@/core/session/messageOrder'

const FIRST_ROWS = 60
/** Few enough for one frame; the next frame draws more. */
const MORE_ROWS = 12
/** Rows above and below a message that is jumped to. */
const ROWS_AROUND = 40
/** A jump over more rows than that leaves those between undrawn. */
const FAR_ROWS = 600
/** A longer text counts for several rows: the browser needs a time for each letter, most of all for Hebrew and Arabic. */
const LETTERS_OF_A_ROW = 500

/** The place that is so many rows above or below another one. */
function rowsAway(messages: readonly ChatMessage[], from: number, rows: number): number {
  const step = Math.sign(rows)
  let place = from
  for (let left = Math.abs(rows); left > 0; place += step) {
    const message = messages[step < 0 ? place - 1 : place]
    if (!message) break
    left -= Math.max(1, message.body.length / LETTERS_OF_A_ROW)
  }
  return place
}

/** The archive may have moved it. Only then it is looked for: in a chat of years that takes longer than the drawing. */
function placeNow(messages: readonly ChatMessage[], message: ChatMessage): number {
  const place = indexOfMessage(messages, message)
  const there = messages[place]
  if (there && messageIdentity(there) === messageIdentity(message)) return place
  return indexOfMessage(messages, findSameIdentity(messages, message) ?? message)
}

/** The ends of the drawn part. Without a newest message it goes on to the end of the chat, whatever comes. */
interface DrawnPart {
  oldest: ChatMessage | undefined
  newest?: ChatMessage
}

/**
 * A long chat is drawn in part: at first its newest messages, then more as the view comes near the last drawn one.
 * The ends are remembered as messages and not as places, which move with every page from the archive.
 */
export function useDrawnRows(messages: readonly ChatMessage[]) {
  const newestPart = (): DrawnPart => ({ oldest: messages[rowsAway(messages, messages.length, -FIRST_ROWS)] })
  const [stored, setPart] = useState(newestPart)
  const part = stored.oldest ? stored : newestPart()
  if (part !== stored && part.oldest) setPart(part) // the first messages came

  const first = part.oldest ? placeNow(messages, part.oldest) : 0
  const end = part.newest ? placeNow(messages, part.newest) + 1 : messages.length
  const draw = (from: number, to: number) =>
    setPart({
      oldest: messages[from],
      ...(to < messages.length && { newest: messages[to - 1] }),
    })

  return {
    first,
    end,
    drawOlder: () => draw(rowsAway(messages, first, -MORE_ROWS), end),
    drawNewer: () => draw(first, rowsAway(messages, end, MORE_ROWS)),
    drawNewest: () => setPart(newestPart()),
    drawFrom: (from: number) => draw(from, end),
    /** Draws the message at this place, and some around it. */
    drawAround: (index: number) => {
      const [from, to] = [rowsAway(messages, index, -ROWS_AROUND), rowsAway(messages, index, ROWS_AROUND)]
      const isFar = index < rowsAway(messages, first, -FAR_ROWS) || index > rowsAway(messages, end, FAR_ROWS)
      draw(isFar ? from : Math.min(first, from), isFar ? to : Math.max(end, to))
    },
  }
}
