import { findSearchableText, normalizeSearchQuery, searchableMessageTexts } from '@/chat/list/messageSearch'
import { bareJid, conversationKey, isCabinRoom } from '@/core/jid'
import { searchForm } from '@/core/searchForm'
import type { ChatMessage } from '@/core/session/chatMessage'
import type { Contact } from '@/core/session/contact'
import { messageIdentity } from '@/core/session/messageOrder'

export const MAX_SEARCH_HITS = 40
const LEAD = 24
const SNIPPET = 90
const LONGEST_HIT = 256

export interface MessageSearchHit {
  /** Bare JID of the chat. */
  jid: string
  msgId: string
  /** `messageIdentity` of the message. */
  messageKey: string
  snippet: string
  ts: number
  field: 'body' | 'fileName'
  /** "me", a room nick or a JID. */
  sender: string | undefined
}

interface LoadedMessages {
  account: string
  contacts: readonly Contact[]
  /** By `conversationKey`. */
  messages: Record<string, readonly ChatMessage[]>
  query: string
}

/** What surrounds a hit: enough to recognise the message by. */
export function searchSnippet(text: string, position: number, length: number): string {
  const start = Math.max(0, position - LEAD)
  const end = Math.min(text.length, Math.max(start + SNIPPET, position + Math.min(length, LONGEST_HIT) + LEAD))
  return `${start > 0 ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`
}

const isBareJid = (text: string) => /^[^\s@|]+@[^\s@|]+$/.test(text)
const inCodeOrder = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)

/** The newest messages that hold the query, among those in memory: the archive isn't asked. */
export function searchLoadedMessages({ account, contacts, messages, query }: LoadedMessages): MessageSearchHit[] {
  const own = bareJid(account.trim())
  const wanted = normalizeSearchQuery(query)
  if (!isBareJid(own) || wanted.length < 2) return []
  const chats = new Set(contacts.map((contact) => bareJid(contact.jid)))
  const found = [...chats].flatMap((jid) => {
    if (!isBareJid(jid) || isCabinRoom(jid)) return []
    return (messages[conversationKey(own, jid)] ?? []).flatMap((message) => {
      const place = message.id && Number.isFinite(message.ts) ? findSearchableText(message, wanted) : -1
      return place < 0 ? [] : { jid, message, place, messageKey: messageIdentity(message) }
    })
  })
  return found
    .toSorted(
      (a, b) => b.message.ts - a.message.ts || inCodeOrder(a.jid, b.jid) || inCodeOrder(a.messageKey, b.messageKey),
    )
    .slice(0, MAX_SEARCH_HITS)
    .map(({ jid, message, place, messageKey }) => {
      const { field, text } = searchableMessageTexts(message)[place]!
      return {
        jid,
        msgId: message.id,
        messageKey,
        snippet: searchSnippet(text, searchForm(text).indexOf(wanted), wanted.length),
        ts: message.ts,
        field,
        sender: message.mine ? 'me' : message.mucNick || message.from || undefined,
      }
    })
}
