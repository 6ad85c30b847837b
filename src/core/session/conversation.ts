import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid, conversationKey, peerOfKey } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findContact, placeContact } from '@/core/session/contactList'
import type { GetSession, SetSession } from '@/core/session/sessionState'
import { beginNumber, withTexts } from '@/core/session/unread'

const NO_MESSAGES: ChatMessage[] = []

/** Stores chats whose texts changed. What the list tells of them goes with them, so that no screen sees half of it. */
export function storeTexts(set: SetSession, get: GetSession, changed: Readonly<Record<string, ChatMessage[]>>): void {
  const { jid, messages, contacts } = get()
  let next = contacts
  for (const [key, list] of Object.entries(changed)) {
    const peer = peerOfKey(jid ?? '', key)
    if (!messages[key]?.length) beginNumber(peer)
    if (list.length === 0) useChatPrefs.getState().setReadState(peer, { unread: 0 })
    const contact = findContact(next, peer)
    const told = contact && withTexts(bareJid(jid), contact, list)
    if (told && told !== contact) next = placeContact(next, told)
  }
  set({ messages: { ...messages, ...changed }, ...(next !== contacts && { contacts: next }) })
}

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
