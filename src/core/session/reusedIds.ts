import { bareJid } from '@/core/jid'
import { type ChatMessage, isWhisper, writerOf } from '@/core/session/chatMessage'
import { isAssigned, messageIds } from '@/core/session/messageIndex'

const isReadable = ({ omemoError, edited, retracted }: ChatMessage) => !omemoError && !edited && !retracted

/** Nobody vouches for what stands in the clear. Records of earlier versions may not tell. */
const isInClear = ({ encrypted, omemoError }: ChatMessage) => encrypted === false && !omemoError

/** Nicks change hands in a group, and whoever gets one can choose the ids of its former owner. */
function isByAnother(known: ChatMessage, message: ChatMessage): boolean {
  if (known.mine !== message.mine) return true
  if (message.mine) return false // after a restart his text may stand there before the room tells his nick
  if (known.mucNick !== message.mucNick) return true
  if (!message.mucNick) return false
  // Whoever writes to the user alone could otherwise hide from him what he tells all the others under the same id.
  if (isWhisper(known) !== isWhisper(message)) return true
  const [author, other] = [bareJid(writerOf(known)), bareJid(writerOf(message))] // older records may not tell
  const isOneSealed = known.encrypted !== undefined && isInClear(known) !== isInClear(message)
  return isOneSealed || (author !== '' && other !== '' && author !== other)
}

/** Whether both are copies of one stanza. No sender can make his look like another one's. */
export const isSameEntry = (known: ChatMessage, { stanzaIds = [] }: ChatMessage): boolean =>
  stanzaIds.some(({ by, id }) => isAssigned(known, by, id))

/** Whether two messages with one id are two texts, and not one that came twice. */
export function isOtherText(known: ChatMessage, message: ChatMessage): boolean {
  if (isSameEntry(known, message)) return false
  if (isByAnother(known, message)) return true
  const hasOtherEntry = message.stanzaIds?.some(({ by }) => known.stanzaIds?.some((other) => other.by === by))
  if (!hasOtherEntry || message.mine) return false
  return known.body !== message.body && isReadable(known) && isReadable(message)
}

/**
 * Simple bots count their ids anew on each connection, and a stranger can take that of anybody. The second text with an
 * id goes by that of the archive, on every reading. `find` answers the message that is known under the same name.
 */
export function asItself(message: ChatMessage, find: (message: ChatMessage) => ChatMessage | undefined): ChatMessage {
  const called = (id: string): ChatMessage =>
    id === message.id ? message : { ...message, id, originId: message.originId ?? message.id }
  const [entry] = message.stanzaIds ?? []
  if (!entry) return message
  // Earlier versions kept what somebody in a group wrote to the user alone without his nick.
  const withoutNick = { ...message, mucNick: undefined }
  const former = isWhisper(message) ? find(withoutNick) : undefined
  if (former && isSameEntry(former, message)) return withoutNick
  // Which of the two keeps the id depends on which was read first.
  for (const id of messageIds(message)) {
    const known = find(called(id))
    if (known && isSameEntry(known, message)) return called(id)
  }
  const isTaken = (id: string) => {
    const known = find(called(id))
    return known !== undefined && isOtherText(known, message)
  }
  let { id } = message
  for (let tries = 0; isTaken(id); tries++) id = entry.id + '+'.repeat(tries) // whoever knows that name can take it too
  return called(id)
}
