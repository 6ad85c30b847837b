import { chatName } from '@/core/chatprefs/chatName'
import { userErrorText } from '@/core/errorText'
import { showToast } from '@/core/notify/toast'
import { sendChatMessage } from '@/xmpp/sending/sendText'

/** Sends one contact's address to another chat. */
export async function shareContact(shared: string, to: string): Promise<void> {
  try {
    await sendChatMessage(to, `Контакт: ${chatName(shared)}\nxmpp:${shared}`)
  } catch (error) {
    showToast(userErrorText(error))
  }
}
