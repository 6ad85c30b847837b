import { bareJid, jidResource } from '@/core/jid'
import { type ChatMessage, isWhisper, writerOf } from '@/core/session/chatMessage'
import { findByAnyId, messageIds } from '@/core/session/messageIndex'
import { messageIdentity, senderOf } from '@/core/session/messageOrder'

/*
 * What makes a message itself. It has two names:
 *
 * - Its entry: what an archive calls it (`stanzaIds`). No sender can choose that. One that was sent twice has two.
 * - Its identity: who said it, and the id that he chose (`messageIdentity`). Anybody can take the id of another one.
 *
 * Copies come live, from archives, from a room's replay and from the disk, and not all know both names. Whoever asks
 * whether a copy is the message that he means finds his question here.
 */

/** What this archive, a room's or the own server's, calls the message. No sender can choose it. */
export const assignedId = ({ stanzaIds }: ChatMessage, by: string): string | undefined =>
  stanzaIds?.find((stanza) => stanza.by === by)?.id

/** Whether the archive calls the message so. One that was sent twice has two such ids. */
const isAssigned = ({ stanzaIds }: ChatMessage, archive: string, id: string): boolean =>
  stanzaIds?.some((stanza) => stanza.by === archive && stanza.id === id) === true

/** Whether both are copies of one stanza. No sender can make his look like another one's. */
export const isSameEntry = (known: ChatMessage, { stanzaIds = [] }: ChatMessage): boolean =>
  stanzaIds.some(({ by, id }) => isAssigned(known, by, id))

/** Two records of one message, such as the live and the archived copy. */
export const isSameMessage = (a: ChatMessage, b: ChatMessage): boolean =>
  a.id === b.id &&
  a.mine === b.mine &&
  Boolean(a.from && b.from && a.to && b.to) &&
  bareJid(a.from) === bareJid(b.from) &&
  bareJid(a.to) === bareJid(b.to) &&
  (a.mine || (a.mucNick ?? '') === (b.mucNick ?? '')) // an own one may be older than the room's word on the nick

// Who stores a copy

export const isReadable = ({ omemoError, edited, retracted }: ChatMessage) => !omemoError && !edited && !retracted

/** Nobody vouches for what came unencrypted. Records of earlier versions may not tell. */
export const isInClear = ({ encrypted, omemoError }: ChatMessage) => encrypted === false && !omemoError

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

/** Whoever missed the server's word sends again with his next connection. Each morning a bot says the same words anew. */
const SENT_AGAIN_MS = 60 * 60 * 1000

/** Whether two messages with one id are different ones, and not one that came twice. */
export function isOtherText(known: ChatMessage, message: ChatMessage): boolean {
  if (isSameEntry(known, message)) return false
  if (isByAnother(known, message)) return true
  const hasOtherEntry = message.stanzaIds?.some(({ by }) => known.stanzaIds?.some((other) => other.by === by))
  if (!hasOtherEntry || message.mine) return false
  const isRepeatLater = isInClear(known) && isInClear(message) && Math.abs(known.ts - message.ts) > SENT_AGAIN_MS
  return (isRepeatLater || known.body !== message.body) && isReadable(known) && isReadable(message)
}

/**
 * A sender who missed the server's confirmation sends again, and the archive then holds the message under two ids. The
 * first id that a record has of an archive is that of the entry whose time it has.
 */
export const isOtherEntry = (stored: ChatMessage, incoming: ChatMessage): boolean =>
  (stored.stanzaIds ?? []).some(({ by }) => {
    const id = assignedId(incoming, by)
    return id !== undefined && id !== assignedId(stored, by)
  })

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

/**
 * Which messages are edits or removals that can't be decrypted here, while the changed message has them already: it came
 * from another own device.
 */
export function isChangeKnownIn(list: readonly ChatMessage[]): (message: ChatMessage) => boolean {
  let known: Set<string> | undefined // most texts open, and nobody asks
  const changes = () =>
    list.flatMap((message) => message.takenEdits?.map((id) => messageIdentity({ ...message, id })) ?? [])
  return (message) => message.omemoError === true && (known ??= new Set(changes())).has(messageIdentity(message))
}

// Who has only an id

/**
 * The message of a chat that a receipt, a mark or a change means by the id. In a group anybody can give his text the id
 * of another one.
 */
export function findMeant(list: readonly ChatMessage[], chat: string, id: string): ChatMessage | undefined {
  const named = findByAnyId(list, id)
  const archive = bareJid(chat)
  return (
    named.find((message) => isAssigned(message, archive, id)) ?? named.find((message) => message.id === id) ?? named[0]
  )
}

/** Whether an address, as a quote names it, means who sent a message: `from` as rows carry it, and the bare JID. */
export function isAuthor(author: string, from: string | undefined, jid: string | undefined): boolean {
  const bare = bareJid(author)
  const nick = jidResource(author)
  return from === author || from === bare || (nick !== '' && from === nick) || (from === 'me' && bareJid(jid) === bare)
}

/**
 * The message that a quote means, as long as it is loaded. In a group anybody can take its id, and name himself at
 * will.
 */
export function findQuoted(messages: readonly ChatMessage[], id: string, author = ''): ChatMessage | undefined {
  const found = findByAnyId(messages, id)
  const assigned = found.find((message) => isAssigned(message, message.to, id))
  const isRoom = found.some(({ mucNick, to }) => mucNick && to === author) // that is all the author of an answer tells
  const byAuthor = (message: ChatMessage) => !isRoom && isAuthor(author, senderOf(message), message.from)
  return assigned ?? found.find(byAuthor) ?? found[0]
}

/**
 * The stored copy of what a room tells again. An own one may lack the room's id, when the connection broke before its
 * echo.
 */
export function findReplayed(
  list: readonly ChatMessage[],
  room: string,
  { nick, id, entry = '' }: { nick: string; id: string; entry?: string },
): ChatMessage | undefined {
  const isEcho = (own: ChatMessage) => own.mucNick === nick && assignedId(own, room) === undefined
  return findByAnyId(list, entry).find((known) => isAssigned(known, room, entry)) ?? findByAnyId(list, id).find(isEcho)
}
