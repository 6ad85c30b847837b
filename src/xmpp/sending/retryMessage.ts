import { conversationKey } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'
import { waitingFiles } from '@/xmpp/ports'
import { findOwnMessage } from '@/xmpp/sending/ownMessages'
import { sendChatMessage } from '@/xmpp/sending/sendText'

/** Tries the deletion or edit of a message once more; false when there is none, or the message itself must go first. */
function retryChange(id: string): boolean {
  const outbox = activeTextOutbox()
  const waiting = useTextOutbox.getState().changes[id]
  if (!waiting || outbox?.has(id)) return false
  outbox?.retryNow(waiting.id)
  void outbox?.flush()
  return true
}

/** Sends a failed message again, or what was to change it. The chat shows how that ends. */
export async function retryChatMessage(id: string, peer: string): Promise<void> {
  if (retryChange(id)) return
  const message = findOwnMessage(id, peer)
  if (!message) {
    const conversation = conversationKey(useSession.getState().jid ?? '', peer)
    log.warn('msg', 'retryChatMessage: message not found', { id, peer, conversation })
    return
  }
  if (message.mediaKind === 'videonote') await waitingFiles.retryVideoNote(id, peer)
  else await sendChatMessage(message.to, message.body, { existingId: id })
}
