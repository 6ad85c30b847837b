import { bareJid } from '@/core/jid'
import { leavesAgain } from '@/core/ports'
import type { ChatMessage, Receipt } from '@/core/session/chatMessage'
import { openConversation } from '@/core/session/conversation'
import { findByAnyId, findSameIdentity, messageIds, replaceMessages } from '@/core/session/messageIndex'
import { isUnsent } from '@/core/session/messageMerge'
import { placeOf } from '@/core/session/messageOrder'
import { withReactions } from '@/core/session/reactions'
import { rememberReader } from '@/core/session/readers'
import { findMeant } from '@/core/session/sameMessage'
import type { GetSession, ReceiptOperations, SetSession } from '@/core/session/sessionState'
import { holdNumber, isUnreadShown, readAll, readSeen, readTo } from '@/core/session/unread'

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

/**
 * A mark names the newest text only: whoever saw it has seen all since the last one that he saw or wrote. A writer may
 * have let him read only since: of whom he has seen nothing before, nothing is taken for granted. Nor has he seen what
 * is still leaving here.
 */
function seenWith(list: readonly ChatMessage[], message: ChatMessage, nick: string): ChatMessage[] {
  const at = list.indexOf(message)
  const writerOf = ({ mine, mucNick }: ChatMessage) => (mine ? undefined : mucNick)
  const hasSeen = ({ readBy }: ChatMessage) => readBy?.includes(nick) === true
  const since = list.findLastIndex((each, place) => place < at && (hasSeen(each) || writerOf(each) === nick)) + 1
  const letHimRead = new Set(list.slice(0, since).filter(hasSeen).map(writerOf))
  return [...list.slice(since, at).filter((each) => letHimRead.has(writerOf(each)) && !isUnsent(each)), message]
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

    addMessageReader(room, id, nick, alone = false) {
      const chat = openConversation(set, get, room)
      if (!chat || !nick) return
      const message = findMeant(chat.list, room, id)
      if (!message) return rememberReader(room, [id], nick)
      const seen = alone ? [message] : seenWith(chat.list, message, nick)
      for (const each of seen) rememberReader(room, messageIds(each), nick)
      const news = seen.filter(({ readBy }) => !readBy?.includes(nick))
      chat.store(
        replaceMessages(
          chat.list,
          new Map(news.map((each) => [each, { ...each, readBy: [...(each.readBy ?? []), nick] }])),
        ),
      )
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

    markRead(peer, upTo) {
      if (!isUnreadShown(get, bareJid(peer))) return
      if (upTo) readSeen(set, get, bareJid(peer), upTo)
      else readAll(set, get, bareJid(peer))
    },
    markReadUpTo: (peer, id) => readTo(set, get, bareJid(peer), id),
    holdUnread: (peer) => holdNumber(set, get, bareJid(peer)),
  }
}
