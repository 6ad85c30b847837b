import { bareJid, conversationKey } from '@/core/jid'
import { inOneChange } from '@/core/observableStore'
import { serverNow } from '@/core/serverTime'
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
 * A text that had to wait takes the time at which it leaves, and those that wait behind it follow. The archive knows
 * the ones before it by such times, and it would stand above them.
 */
export function dateByLeaving(id: string, peer: string): void {
  const own = messagesWith(peer).filter(({ mine, receipt }) => mine && receipt !== 'failed')
  const waiting = own.filter(({ receipt }) => receipt === 'sending')
  const place = waiting.findIndex((message) => message.id === id)
  const earliest = (own.findLast(({ receipt }) => receipt !== 'sending')?.ts ?? 0) + 1
  const now = serverNow()
  // Within its own second it may stay: the archive's times are no finer.
  if (place < 0 || waiting[place]!.ts >= Math.max(earliest, now - (now % 1000))) return
  let ts = Math.max(earliest, now)
  inOneChange(() => {
    for (const message of waiting.slice(place))
      if (message.ts <= ts) useSession.getState().patchOwnMessage(message.id, { ts: ts++ })
  })
}

/** Whoever writes in a chat has read it. */
export function markReadIfOnScreen(peer: string): void {
  const { jid, activeJid, markRead } = useSession.getState()
  if (isChatOnScreen(jid, peer, activeJid)) markRead(peer)
}
