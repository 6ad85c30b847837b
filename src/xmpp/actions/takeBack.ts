import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { contactOf } from '@/core/session/contactOf'
import { findSameIdentity } from '@/core/session/messageIndex'
import { messageIdentity } from '@/core/session/messageOrder'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { noteHeard } from '@/xmpp/archive/heardMessages'
import { closeChatNotice, countsAsUnread } from '@/xmpp/notify/notificationPolicy'

/** Whether the message is among the chat's unread ones, which are its newest received ones. */
function isCounted(peer: string, message: ChatMessage): boolean {
  const unread = contactOf(peer)?.unread ?? 0
  if (message.retracted || message.omemoError || !countsAsUnread(message, useChatPrefs.getState().get(peer)))
    return false
  const list = messagesWith(peer)
  const later = list.slice(list.indexOf(message) + 1).filter(({ mine, retracted }) => !mine && !retracted)
  return later.length < unread
}

/** Removes a message that its author or a moderator deleted for everybody. Answers whether it is gone here. */
export function takeBack(peer: string, message: ChatMessage, removalId?: string): boolean {
  const { jid, markMessageRetracted, decrementUnread } = useSession.getState()
  const counted = isCounted(peer, message)
  markMessageRetracted(peer, message, removalId)
  if (!findSameIdentity(messagesWith(peer), message)?.retracted) return false
  // Where messages aren't stored, the archive reports the removal again after a reload, but the lower unread count was
  // kept.
  const news = counted && noteHeard(bareJid(jid), [`removed ${bareJid(peer)} ${messageIdentity(message)}`])
  if (news && news.size > 0) {
    decrementUnread(peer)
    closeChatNotice(peer) // its words may stand there
  }
  return true
}
