import { bareJid } from '@/core/jid'
import { leavesAgain } from '@/core/ports'
import type { ChatMessage, Receipt } from '@/core/session/chatMessage'
import { openConversation } from '@/core/session/conversation'
import { findByAnyId, findSameIdentity, messageIds, replaceMessage, replaceMessages } from '@/core/session/messageIndex'
import { placeOf } from '@/core/session/messageOrder'
import { withReactions } from '@/core/session/reactions'
import { rememberReader } from '@/core/session/readers'
import { findMeant } from '@/core/session/sameMessage'
import type { GetSession, ReceiptOperations, SetSession } from '@/core/session/sessionState'
import { holdNumber, readAll, readTo } from '@/core/session/unread'

const RECEIPTS: readonly Receipt[] = ['failed', 'sending', 'sent', 'delivered', 'displayed']
const rankOf = ({ receipt = 'sent' }: Pick<ChatMessage, 'receipt'>) => RECEIPTS.indexOf(receipt)

/** The list with everything that the receipt speaks of raised to it; undefined when the id is of no own message. */
function raiseReceipts(list: ChatMessage[], id: string, receipt: Receipt): ChatMessage[] | undefined {
  const meant = findByAnyId(list, id).filter((message) => message.mine)
  const anchor = meant[0]
  if (!anchor) return undefined
  // A message that leaves a second time may have arrived after what another own device wrote: only the archive tells.
  const isInDoubt = ({ id, stanzaIds }: ChatMessage) =>
    anchor.originId !== undefined && stanzaIds === undefined && leavesAgain(id)
  // Whoever saw a message has seen the earlier ones too, but not those that never left this device.
  const seen = (message: ChatMessage) =>
    message.mine && placeOf(message) <= placeOf(anchor) && rankOf(message) >= rankOf({}) && !isInDoubt(message)
  const reached = receipt === 'displayed' ? [...meant, ...list.filter(seen)] : meant
  const raised = reached.filter((message) => rankOf(message) < rankOf({ receipt }))
  return replaceMessages(list, new Map(raised.map((message) => [message, { ...message, receipt }])))
}

export function receiptOperations(set: SetSession, get: GetSession): ReceiptOperations {
  return {
    updateReceipt(id, receipt, from) {
      if (from !== undefined) {
        const chat = openConversation(set, get, from)
        chat?.store(raiseReceipts(chat.list, id, receipt) ?? chat.list)
        return
      }
      const { messages } = get()
      for (const [key, list] of Object.entries(messages)) {
        // A plain search: indexes of all conversations would cost more than this rare call.
        if (!list.some((message) => message.mine && messageIds(message).includes(id))) continue
        const next = raiseReceipts(list, id, receipt) ?? list
        if (next !== list) set({ messages: { ...messages, [key]: next } })
        return
      }
    },

    addMessageReader(room, id, nick) {
      const chat = openConversation(set, get, room)
      if (!chat || !nick) return
      const message = findMeant(chat.list, room, id)
      rememberReader(room, message ? messageIds(message) : [id], nick)
      if (message && !message.readBy?.includes(nick))
        chat.store(replaceMessage(chat.list, message, { ...message, readBy: [...(message.readBy ?? []), nick] }))
    },

    takeReactions(peer, words) {
      const chat = openConversation(set, get, peer)
      const changed = new Map<ChatMessage, ChatMessage>()
      for (const { message, ...word } of words) {
        const known = chat && findSameIdentity(chat.list, message)
        const before = known && (changed.get(known) ?? known)
        const after = before && withReactions(before, { ...word, who: bareJid(word.who) })
        if (after !== before) changed.set(known!, after!)
      }
      chat?.store(replaceMessages(chat.list, changed))
    },

    markRead: (peer) => readAll(set, get, bareJid(peer)),
    markReadUpTo: (peer, id) => readTo(set, get, bareJid(peer), id),
    holdUnread: (peer) => holdNumber(set, get, bareJid(peer)),
  }
}
