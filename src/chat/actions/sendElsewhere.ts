import { answerLeaves } from '@/chat/drafts/replyDraft'
import { showToast } from '@/core/notify/toast'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { awaitsReview } from '@/xmpp/rooms/roomReview'
import { type SendResult, sendChatMessage } from '@/xmpp/sending/sendText'

/** Sends a text to another chat than the open one, and says what it waits for there. `what` went, in a word. */
export async function sendElsewhere(target: string, text: string, what: string): Promise<SendResult> {
  let opening: string | undefined = 'будет связь'
  answerLeaves.tell(target)
  const result = await sendChatMessage(target, text, {
    onOmemoBlocked({ id }) {
      opening = id in useTextOutbox.getState().trustPending ? undefined : 'откроется шифрование'
    },
  })
  // What waits for the user's word is told in its own notice.
  if (result === 'queued' && opening && !awaitsReview(target)) showToast(`${what} – уйдёт, когда ${opening}`)
  return result
}
