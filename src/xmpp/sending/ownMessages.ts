import { bareJid, conversationKey } from '@/core/jid'
import { detectMediaKind } from '@/core/session/mediaKind'
import type { ChatMessage, Receipt } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { isChatOnScreen } from '@/xmpp/notify/chatVisibility'
import type { OutboxItem } from '@/xmpp/outbox/outboxItems'
import { isFileLink } from '@/xmpp/receiving/messageMedia'
import { isRoomJid } from '@/xmpp/rooms/roomJid'

/** The own message with that id: in the peer's conversation when one is given, else in any. */
export function findOwnMessage(id: string, peer?: string): ChatMessage | undefined {
  const { jid, messages } = useSession.getState()
  if (!jid) return undefined
  const own = (list: readonly ChatMessage[] | undefined) => list?.find((message) => message.mine && message.id === id)
  const inChat = peer && own(messages[conversationKey(jid, peer)])
  if (inChat) return inChat
  for (const list of Object.values(messages)) {
    const found = own(list)
    if (found) return found
  }
  return undefined
}

/** The bubble of a queued text. */
export function ownMessageRecord(account: string, item: OutboxItem, receipt: Receipt, sendError?: string): ChatMessage {
  const mediaKind = isFileLink(item.body) ? detectMediaKind(item.body) : 'text'
  const room = isRoomJid(item.to)
    ? useSession.getState().contacts.find((contact) => contact.jid === bareJid(item.to))
    : undefined
  return {
    id: item.id,
    from: bareJid(account),
    to: bareJid(item.to),
    body: item.body,
    ts: item.ts,
    mine: true,
    mediaKind,
    ...(mediaKind !== 'text' && { mediaUrl: item.body }),
    encrypted: false,
    receipt,
    ...(sendError && { sendError }),
    ...(item.replyTo && {
      replyToId: item.replyTo.id,
      replyToBody: item.replyTo.body,
      replyToFrom: bareJid(item.replyTo.from),
    }),
    ...(room?.mucNick && { mucNick: room.mucNick }),
  }
}

/**
 * The time of a text that just left: after all own ones that left before it. One that had to wait would otherwise
 * stand above those that the archive knows by a later time.
 */
export function timeOfSent(message: ChatMessage): number {
  const last = messagesWith(message.to).findLast(
    (other) => other.mine && other.id !== message.id && other.receipt !== 'sending' && other.receipt !== 'failed',
  )
  return last && last.ts >= message.ts ? last.ts + 1 : message.ts
}

/** Whoever writes in a chat has read it. */
export function markReadIfOnScreen(peer: string): void {
  const { jid, activeJid, markRead } = useSession.getState()
  if (isChatOnScreen(jid, peer, activeJid)) markRead(peer)
}
