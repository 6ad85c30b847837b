import { conversationKey } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSession } from '@/core/session/sessionStore'
import { waitingFiles } from '@/xmpp/ports'
import { findOwnMessage } from '@/xmpp/sending/ownMessages'
import { sendChatMessage } from '@/xmpp/sending/sendText'

/** Sends a failed message again. The chat shows how that ends. */
export async function retryChatMessage(id: string, peer: string): Promise<void> {
  const message = findOwnMessage(id, peer)
  if (!message) {
    const conversation = conversationKey(useSession.getState().jid ?? '', peer)
    log.warn('msg', 'retryChatMessage: message not found', { id, peer, conversation })
    return
  }
  if (message.mediaKind === 'videonote') await waitingFiles.retryVideoNote(id, peer)
  else await sendChatMessage(message.to, message.body, { existingId: id })
}
