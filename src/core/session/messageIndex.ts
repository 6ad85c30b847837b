import type { ChatMessage } from '@/core/session/chatMessage'
import { compareMessages, type Identified, messageIdentity } from '@/core/session/messageOrder'
import { sortedIndex } from '@/core/sortedIndex'

interface MessageIndex {
  byIdentity: Map<string, ChatMessage>
  byId: Map<string, ChatMessage[]>
}

/**
 * Indexes of conversation lists. A list that comes out of another takes its index over, so that a new message
 * costs no walk through thousands; an index asked of the old list later is built again.
 */
const indexes = new WeakMap<readonly ChatMessage[], MessageIndex>()

/** Every id under which others may speak of the message. */
export function messageIds(message: ChatMessage): string[] {
  const ids = new Set([message.id, message.originId ?? '', ...(message.stanzaIds ?? []).map((stanza) => stanza.id)])
  ids.delete('')
  return [...ids]
}

function enter(index: MessageIndex, message: ChatMessage) {
  const identity = messageIdentity(message)
  if (!index.byIdentity.has(identity)) index.byIdentity.set(identity, message)
  for (const id of messageIds(message)) {
    const others = index.byId.get(id)
    if (others) others.push(message)
    else index.byId.set(id, [message])
  }
}

function leave(index: MessageIndex, message: ChatMessage) {
  const identity = messageIdentity(message)
  if (index.byIdentity.get(identity) === message) index.byIdentity.delete(identity)
  for (const id of messageIds(message)) {
    const others = index.byId.get(id)?.filter((other) => other !== message)
    if (others?.length) index.byId.set(id, others)
    else index.byId.delete(id)
  }
}

function indexOf(list: readonly ChatMessage[]): MessageIndex {
  let index = indexes.get(list)
  if (!index) {
    index = { byIdentity: new Map(), byId: new Map() }
    for (const message of list) enter(index, message)
    indexes.set(list, index)
  }
  return index
}

function handOver(from: readonly ChatMessage[], to: readonly ChatMessage[], change: (index: MessageIndex) => void) {
  const index = indexes.get(from)
  if (!index) return
  indexes.delete(from)
  change(index)
  indexes.set(to, index)
}

export const findIdentity = (list: readonly ChatMessage[], identity: string): ChatMessage | undefined =>
  indexOf(list).byIdentity.get(identity)
export const findSameIdentity = (list: readonly ChatMessage[], message: Identified): ChatMessage | undefined =>
  findIdentity(list, messageIdentity(message))

/** The messages that carry the id in any of its forms, in message order. */
export const findByAnyId = (list: readonly ChatMessage[], id: string): ChatMessage[] =>
  (indexOf(list).byId.get(id) ?? []).toSorted(compareMessages)

/** The list with new messages at their places. */
export function insertMessages(list: ChatMessage[], added: readonly ChatMessage[]): ChatMessage[] {
  if (!added.length) return list
  const next =
    added.length === 1
      ? list.toSpliced(sortedIndex(list, added[0]!, compareMessages), 0, added[0]!)
      : [...added, ...list].toSorted(compareMessages)
  handOver(list, next, (index) => {
    for (const message of added) enter(index, message)
  })
  return next
}

/** The list with some of its messages replaced. */
export function replaceMessages(list: ChatMessage[], changes: ReadonlyMap<ChatMessage, ChatMessage>): ChatMessage[] {
  if (!changes.size) return list
  const replaced = list.slice()
  for (const [old, message] of changes) {
    const place = sortedIndex(list, old, compareMessages) - 1
    replaced[list[place] === old ? place : list.indexOf(old)] = message
  }
  const moved = [...changes].some(([old, message]) => compareMessages(old, message) !== 0)
  const next = moved ? replaced.toSorted(compareMessages) : replaced
  handOver(list, next, (index) => {
    for (const [old, message] of changes) {
      leave(index, old)
      enter(index, message)
    }
  })
  return next
}

export const replaceMessage = (list: ChatMessage[], old: ChatMessage, message: ChatMessage): ChatMessage[] =>
  replaceMessages(list, new Map([[old, message]]))
