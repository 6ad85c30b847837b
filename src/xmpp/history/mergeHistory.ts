import { bareJid } from '@/core/jid'
import { withoutHiddenMessages } from '@/core/protocol/hiddenBody'
import type { ChatMessage } from '@/core/session/chatMessage'
import { joinStanzaIds, mergeMessageUpdate } from '@/core/session/messageMerge'
import { compareMessages, messageIdentity } from '@/core/session/messageOrder'
import { asItself, isChangeKnownIn, isSameMessage } from '@/core/session/sameMessage'

export type Chats = Readonly<Record<string, ChatMessage[]>>

/**
 * Decrypted messages as they were loaded from this device. Records are replaced and never edited, so one that is still
 * in this set is unchanged, and may replace a copy that can't be decrypted any more.
 */
const storedCopies = new WeakSet<ChatMessage>()

/** Whether the key is of a conversation of the account. */
export function isChatOf(account: string, chatKey: string): boolean {
  const parties = chatKey.split('|')
  return parties.length === 2 && parties.includes(account)
}

export function rememberStoredCopies(account: string, chatKey: string, messages: readonly ChatMessage[]): void {
  if (!isChatOf(account, chatKey)) return
  for (const message of messages) {
    const readable = message.encrypted === true && !message.omemoError && message.body
    const ownSide = message.mine ? message.from : message.to
    if (readable && message.from && message.to && (message.mucNick || bareJid(ownSide) === account))
      storedCopies.add(message)
  }
}

function heals(failed: ChatMessage, copy: ChatMessage): boolean {
  if (!storedCopies.has(copy) || !failed.omemoError || !isSameMessage(failed, copy)) return false
  const expected = failed.authenticatedSender ?? failed.expectedSender
  if (copy.mucNick) return Boolean(expected) && expected === copy.authenticatedSender
  return !failed.authenticatedSender || bareJid(failed.authenticatedSender) === bareJid(copy.from)
}

/** Messages that are shown only move when an archive says so. A history from another device brings its own order. */
interface MergeOptions {
  movesShown?: boolean
}

function update(known: ChatMessage, copy: ChatMessage, { movesShown = false }: MergeOptions): ChatMessage | undefined {
  const merged = mergeMessageUpdate(known, { ...copy, place: undefined })
  if (!movesShown || copy.place === undefined || copy.place === known.place) return merged
  return { ...(merged ?? known), place: copy.place }
}

/** Merges two lists of the same chat; answers `current` itself when the other adds nothing. */
export function mergeChatLists(
  current: ChatMessage[],
  other: readonly ChatMessage[],
  options: MergeOptions = {},
): ChatMessage[] {
  const shown = withoutHiddenMessages(current)
  const added = withoutHiddenMessages(other)
  // The usual case at every start, with everything that is stored.
  const nothingToMerge = shown.length === 0 && new Set(added.map(({ id }) => id)).size === added.length
  if (nothingToMerge && added.length > 0) return added.toSorted(compareMessages)
  const merged = new Map(shown.map((message) => [messageIdentity(message), message]))
  let changed = false
  for (const received of added) {
    const message = asItself(received, (same) => merged.get(messageIdentity(same)))
    const identity = messageIdentity(message)
    const known = merged.get(identity)
    const next = !known
      ? message
      : heals(known, message)
        ? { ...message, stanzaIds: joinStanzaIds(known.stanzaIds, message.stanzaIds) }
        : update(known, message, options)
    if (!next) continue
    merged.set(identity, next)
    changed = true
  }
  if (!changed) return shown
  const list = [...merged.values()]
  const isKnownChange = isChangeKnownIn(list)
  return list.filter((message) => !isKnownChange(message)).toSorted(compareMessages)
}
