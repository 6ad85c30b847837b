import { bareJid } from '@/core/jid'
import { placeAtEnd } from '@/core/places/messagePlaces'
import { withoutHiddenMessages } from '@/core/protocol/hiddenBody'
import type { ChatMessage } from '@/core/session/chatMessage'
import { deletedHere, type Way } from '@/core/session/deletedHere'
import { passesHiddenChat } from '@/core/session/hiddenChats'
import { findIdentity, findSameIdentity, insertMessages, replaceMessages } from '@/core/session/messageIndex'
import { joinStanzaIds, mergeMessageUpdate } from '@/core/session/messageMerge'
import { compareMessages, messageIdentity } from '@/core/session/messageOrder'
import { noteWritten } from '@/core/session/noteWritten'
import { withReactionsOf } from '@/core/session/reactions'
import { withKnownReaders } from '@/core/session/readers'
import { asItself, isChangeKnownIn, isSameMessage } from '@/core/session/sameMessage'
import { withoutQuotes } from '@/core/session/withoutQuotes'

interface Chat {
  /** Bare JID. */
  account: string
  peer: string
  list: ChatMessage[]
}

interface Taken {
  list: ChatMessage[]
  added: ChatMessage[]
}

const atEnd = (peer: string, text: ChatMessage, list: readonly ChatMessage[]): ChatMessage =>
  text.place === undefined ? { ...text, place: placeAtEnd(peer, list) } : text

/**
 * Whether the device's own copy opens one that can't be decrypted any more. It needs less proof than what comes over the
 * line: this program has decrypted it.
 */
function heals(closed: ChatMessage, copy: ChatMessage, account: string): boolean {
  const isReadable = copy.encrypted === true && !copy.omemoError && copy.body
  const isOurs = copy.mucNick || bareJid(copy.mine ? copy.from : copy.to) === account
  if (!isReadable || !isOurs || !closed.omemoError || !isSameMessage(closed, copy)) return false
  const expected = closed.authenticatedSender ?? closed.expectedSender
  if (copy.mucNick) return Boolean(expected) && expected === copy.authenticatedSender
  return !closed.authenticatedSender || bareJid(closed.authenticatedSender) === bareJid(copy.from)
}

/** The known message with what the copy adds; undefined when it adds nothing. */
function merge(known: ChatMessage, copy: ChatMessage, way: Way, account: string): ChatMessage | undefined {
  if (way === 'live' || way === 'archive') return mergeMessageUpdate(known, copy)
  if (way === 'disk' && heals(known, copy, account))
    return withReactionsOf({ ...copy, stanzaIds: joinStanzaIds(known.stanzaIds, copy.stanzaIds) }, known)
  const merged = mergeMessageUpdate(known, { ...copy, place: undefined })
  // A history from another device brings its own order.
  if (way === 'disk' || copy.place === undefined || copy.place === known.place) return merged
  return { ...(merged ?? known), place: copy.place }
}

/** Of copies that came together, those that weren't deleted here. Nor do the answers to these tell their words. */
function withoutDeleted(copies: readonly ChatMessage[], isDeleted: (copy: ChatMessage) => boolean) {
  const gone = new Set(copies.filter(isDeleted))
  return gone.size > 0 ? withoutQuotes([...copies], gone).filter((copy) => !gone.has(copy)) : copies
}

/**
 * The one door into a chat: answers its list with these copies, and which of them are new. What is there already is
 * merged. What was deleted stays away: `deletedHere` tells what that is for each way.
 */
export function takeTexts({ account, peer, list }: Chat, copies: readonly ChatMessage[], way: Way): Taken {
  const isDeleted = deletedHere(way, account, peer)
  const texts = withoutDeleted(withoutHiddenMessages(copies), isDeleted)
  if (copies.some(({ mine }) => mine)) noteWritten(peer, way === 'live')
  if (texts.length === 0) return { list, added: [] }
  const wereHere = way === 'disk' || way === 'backup'
  // The usual case at every start, with everything that is stored.
  if (wereHere && list.length === 0 && new Set(texts.map(({ id }) => id)).size === texts.length) {
    const stored = texts.toSorted(compareMessages)
    return { list: stored, added: stored }
  }

  const isKnownChange = isChangeKnownIn(list)
  const changed = new Map<ChatMessage, ChatMessage>()
  const added = new Map<string, ChatMessage>()
  const find = (same: ChatMessage) => {
    const identity = messageIdentity(same)
    const stored = findIdentity(list, identity)
    return stored ? (changed.get(stored) ?? stored) : added.get(identity)
  }
  for (const copy of texts) {
    const text = asItself(copy, find)
    if ((text !== copy && isDeleted(text)) || isKnownChange(text) || !passesHiddenChat(account, peer, text, way))
      continue
    const known = find(text)
    const merged = known ? merge(known, text, way, account) : way === 'live' ? atEnd(peer, text, list) : text
    if (!merged) continue
    const next = wereHere ? merged : withKnownReaders(peer, merged)
    const stored = known && findSameIdentity(list, text)
    if (stored) changed.set(stored, next)
    else added.set(messageIdentity(text), next)
  }
  const all = insertMessages(replaceMessages(list, changed), [...added.values()])
  // Only stored copies know what changed them. What is here may be such a change, which didn't open.
  const isChange = isChangeKnownIn(all)
  const hasChanges = texts.some(({ takenEdits }) => takenEdits) && all.some(isChange)
  return { list: hasChanges ? all.filter((text) => !isChange(text)) : all, added: [...added.values()] }
}
