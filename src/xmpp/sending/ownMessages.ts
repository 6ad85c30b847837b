import { bareJid, conversationKey } from '@/core/jid'
import { contactOf, isRoomJid } from '@/core/session/contactOf'
import { detectMediaKind } from '@/core/session/mediaKind'
import type { ChatMessage, Receipt } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { standingIn } from '@/core/session/standing'
import { leaveOff } from '@/core/session/unread'
import { isChatOnScreen } from '@/xmpp/notify/chatVisibility'
import { tellHowFarRead } from '@/xmpp/markers/tellHowFarRead'
import type { OutboxItem, ReplyTarget } from '@/xmpp/outbox/outboxItems'
import { isFileLink } from '@/xmpp/receiving/messageMedia'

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

/** What an answer keeps of the message that it names. */
export const quoteFields = (answered?: ReplyTarget): Partial<ChatMessage> =>
  answered ? { replyToId: answered.id, replyToBody: answered.body, replyToFrom: bareJid(answered.from) } : {}

/** The message as the chat shows it while it is queued. */
export function ownMessageRecord(account: string, item: OutboxItem, receipt: Receipt, sendError?: string): ChatMessage {
  const mediaKind = isFileLink(item.body) ? detectMediaKind(item.body) : 'text'
  const room = isRoomJid(item.to) ? contactOf(bareJid(item.to)) : undefined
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
    ...quoteFields(item.replyTo),
    ...(room?.mucNick && { mucNick: room.mucNick }),
  }
}

/** To be called before an own text takes the view to the end, or a search to what it found. */
export function readSoFar(peer: string): void {
  const standing = standingIn(peer)
  const seen = standing === 'end' ? undefined : standing()
  if (seen) useSession.getState().markRead(peer, seen)
  leaveOff(peer)
}

/** Whoever writes in a chat has read it, for all others. */
export function markReadIfOnScreen(peer: string): void {
  const { jid, activeJid, markRead } = useSession.getState()
  if (!isChatOnScreen(jid, peer, activeJid)) return
  readSoFar(peer)
  markRead(peer)
  tellHowFarRead(peer)
}
