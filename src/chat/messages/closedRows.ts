import { CLOSED_HINTS, isBeyondOurKeys } from '@/core/protocol/omemoElements'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIdentity } from '@/core/session/messageOrder'

/** Whether its sender is asked to send it again: of a new device's whole past that would be too much. */
export const isAskedFor = ({ omemoError, mine, retracted, body }: ChatMessage): boolean =>
  omemoError === true && !mine && !retracted && body !== CLOSED_HINTS.lost

/**
 * What is said at each message that couldn't be decrypted, by its identity: "reason" for why it is closed, "history" for
 * the way to get it from another device, "repair" for how that goes. A new device shows dozens of them in a row. What
 * holds for several stands only at the last one, since there the chat opens.
 */
export function closedWords(messages: readonly ChatMessage[]): Readonly<Record<string, string>> {
  const words: Record<string, string> = {}
  const said = new Set<string>()
  for (const message of messages.toReversed()) {
    if (!message.omemoError || message.retracted) {
      said.clear()
      continue
    }
    const holds = { reason: message.body, history: isBeyondOurKeys(message), repair: isAskedFor(message) }
    const here = Object.entries(holds).filter(([word, what]) => what && !said.has(`${word} ${what}`))
    for (const [word, what] of here) said.add(`${word} ${what}`)
    words[messageIdentity(message)] = here.map(([word]) => word).join(' ')
  }
  return words
}
