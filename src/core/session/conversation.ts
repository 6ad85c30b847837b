import { bareJid, conversationKey } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import type { GetSession, SetSession } from '@/core/session/sessionState'
import { storeTexts } from '@/core/session/unread'

const NO_MESSAGES: ChatMessage[] = []

/** The messages with a peer, and what stores a changed list of them; undefined while nobody is signed in. */
export function openConversation(set: SetSession, get: GetSession, peer: string) {
  const { jid, messages } = get()
  if (!jid) return undefined
  const key = conversationKey(jid, peer)
  const list = messages[key] ?? NO_MESSAGES
  return {
    account: bareJid(jid),
    list,
    store(next: ChatMessage[]) {
      if (next !== list) storeTexts(set, get, { [key]: next })
    },
  }
}
