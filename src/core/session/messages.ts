import { conversationKey } from '@/core/jid'
import type { ChatMessage, Receipt } from '@/core/session/chatMessage'
import { changeContact, patchContact } from '@/core/session/contactList'
import {
  findByAnyId,
  findSameIdentity,
  insertMessage,
  replaceMessage,
  replaceMessages,
} from '@/core/session/messageIndex'
import type { GetSession, MessageOperations, SetSession } from '@/core/session/sessionState'

const RECEIPTS: readonly Receipt[] = ['failed', 'sending', 'sent', 'delivered', 'displayed']
const rankOf = (receipt: Receipt = 'sent') => RECEIPTS.indexOf(receipt)

export function messageOperations(set: SetSession, get: GetSession): MessageOperations {
  const conversation = (peer: string): readonly [string, ChatMessage[]] => {
    const { jid, messages } = get()
    const key = jid ? conversationKey(jid, peer) : ''
    return [key, messages[key] ?? []]
  }
  const store = (key: string, list: ChatMessage[]) => set({ messages: { ...get().messages, [key]: list } })

  return {
    addMessage(message) {
      if (!get().jid) return false
      const [key, list] = conversation(message.mine ? message.to : message.from)
      if (findSameIdentity(list, message)) return false
      store(key, insertMessage(list, message))
      get().touchContact(message.mine ? message.to : message.from, message.body.slice(0, 80), message.ts)
      return true
    },
    prependMessages: (_peer, messages) => messages.filter((message) => get().addMessage(message)).length,
    patchOwnMessage(id, fields) {
      for (const [key, list] of Object.entries(get().messages)) {
        const message = list.find((candidate) => candidate.mine && candidate.id === id)
        if (!message) continue
        store(key, replaceMessage(list, message, { ...message, ...fields, id }))
        return
      }
    },
    updateReceipt(id, receipt, from) {
      const { messages } = get()
      const keys = from === undefined ? Object.keys(messages) : [conversation(from)[0]]
      for (const key of keys) {
        const list = messages[key] ?? []
        const matches = findByAnyId(list, id).filter((message) => message.mine)
        const anchor = matches[0]
        if (!anchor) continue
        const older = (m: ChatMessage) => m.mine && m.ts <= anchor.ts && rankOf(m.receipt) >= rankOf('sent')
        const reached = receipt === 'displayed' ? [...new Set([...matches, ...list.filter(older)])] : matches
        const raised = reached.filter((m) => rankOf(m.receipt) < rankOf(receipt))
        const next = replaceMessages(list, new Map(raised.map((m) => [m, { ...m, receipt }])))
        if (next !== list) store(key, next)
        return
      }
    },
    addMessageReader: () => {},
    setMessageReactions: () => {},
    getMyReactions: () => [],
    applyMessageCorrection: () => {},
    markMessageRetracted: () => {},
    deleteMessageLocal: () => {},
    clearChat: () => {},
    markRead(peer) {
      const { contacts } = get()
      const next = changeContact(contacts, peer, (contact) => patchContact(contact, { unread: 0 }))
      if (next !== contacts) set({ contacts: next })
    },
    markReadUpTo: () => false,
  }
}
