import { userErrorText } from '@/core/errorText'
import { localPart } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { sendChatMessage } from '@/xmpp/sending/sendText'

/** Sends one contact's address to another chat. What the user calls him is nobody else's business, and least of all his. */
export async function shareContact(shared: string, to: string): Promise<void> {
  try {
    await sendChatMessage(to, `Контакт: ${localPart(shared)}\nxmpp:${shared}`)
  } catch (error) {
    showToast(userErrorText(error))
  }
}
