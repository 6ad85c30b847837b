import type { ChatMessage, StanzaId } from '@/core/session/chatMessage'

const isReadable = ({ omemoError, edited, retracted }: ChatMessage) => !omemoError && !edited && !retracted

/** The archive's id of a text whose sender used the id of an earlier one again; none for a text that came twice. */
function idOfOtherText(known: ChatMessage, message: ChatMessage): StanzaId | undefined {
  const ids = known.stanzaIds ?? []
  if (message.mine || known.body === message.body || !isReadable(known) || !isReadable(message)) return undefined
  return message.stanzaIds?.find(({ by, id }) => {
    const inArchive = ids.filter((other) => other.by === by)
    return inArchive.length > 0 && !inArchive.some((other) => other.id === id)
  })
}

/**
 * Simple bots count their ids anew on each connection. The second text with an id goes by that of the archive, on every
 * reading. `find` answers the message that is known under the same name.
 */
export function asItself(message: ChatMessage, find: (message: ChatMessage) => ChatMessage | undefined): ChatMessage {
  const known = find(message)
  const other = known && idOfOtherText(known, message)
  return other ? { ...message, id: other.id, originId: message.id } : message
}
