import type { ChatMessage } from '@/core/session/chatMessage'
import { contactOf } from '@/core/session/contactOf'
import { findSameIdentity } from '@/core/session/messageIndex'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { changeNotice } from '@/xmpp/notify/notificationPolicy'
import { dropQueuedText } from '@/xmpp/outbox/textOutbox'

/** Removes a message that its author or a moderator deleted for everybody. Answers whether it is gone here. */
export function takeBack(peer: string, message: ChatMessage, removalId?: string): boolean {
  const unread = contactOf(peer)?.unread
  useSession.getState().markMessageRetracted(peer, message, removalId)
  if (!findSameIdentity(messagesWith(peer), message)?.retracted) return false
  if (message.mine) dropQueuedText(message.id) // after a crash the outbox may take it for unsent
  if (contactOf(peer)?.unread !== unread) changeNotice(peer, message.id)
  return true
}
