import { answerLeaves } from '@/chat/drafts/replyDraft'
import { chatName } from '@/core/chatprefs/chatName'
import { userErrorText } from '@/core/errorText'
import { localPart } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { captureSession } from '@/xmpp/client/captureSession'
import { sendChatMessage } from '@/xmpp/sending/sendText'

const OUTCOMES = { sent: 'отправлен', queued: 'ждёт отправки', failed: 'не отправлен' }

/** Sends one contact's address to another chat. What the user calls him is nobody else's business, and least of all his. */
export async function shareContact(shared: string, to: string): Promise<void> {
  const { sameAccount } = captureSession()
  try {
    answerLeaves.tell(to)
    const result = await sendChatMessage(to, `Контакт: ${localPart(shared)}\nxmpp:${shared}`)
    if (sameAccount()) showToast(`Контакт «${chatName(shared)}» ${OUTCOMES[result]}: ${chatName(to)}`)
  } catch (error) {
    showToast(userErrorText(error))
  }
}
