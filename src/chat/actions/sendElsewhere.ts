import { noteHeldText } from '@/chat/composer/heldTexts'
import { answerLeaves } from '@/chat/drafts/replyDraft'
import { openChat } from '@/chat/openChat'
import { showToast, type ToastOptions } from '@/core/notify/toast'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { awaitsReview } from '@/xmpp/rooms/roomReview'
import { type SendResult, sendChatMessage } from '@/xmpp/sending/sendText'

/** Sends a text to another chat than the open one, and says what it waits for there. `what` went, in a word. */
export async function sendElsewhere(target: string, text: string, what: string): Promise<SendResult> {
  let opening = 'будет связь'
  let action: ToastOptions['action']
  answerLeaves.tell(target)
  const result = await sendChatMessage(target, text, {
    onOmemoBlocked(copy) {
      opening = 'откроется шифрование'
      if (!(copy.id in useTextOutbox.getState().trustPending)) return
      // It doesn't by itself: the other chat asks.
      noteHeldText(copy)
      opening = 'вы подтвердите устройства'
      action = { label: 'Открыть чат', onClick: () => openChat(target) }
    },
  })
  // What waits for the user's word about newcomers is told in its own notice.
  if (result === 'queued' && !awaitsReview(target)) showToast(`${what} – уйдёт, когда ${opening}`, { action })
  return result
}
