import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { userErrorText } from '@/core/errorText'
import { localPart } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { sendChatMessage } from '@/xmpp/sending/sendText'

/** Sends one contact's address to another chat. */
export async function shareContact(shared: string, to: string): Promise<void> {
  const { contacts, jid: account } = useSession.getState()
  const contact = findContact(contacts, shared)
  const name = contact ? useChatPrefs.getState().displayName(contact, account) : localPart(shared) || shared
  try {
    await sendChatMessage(to, `Контакт: ${name}\nxmpp:${shared}`)
  } catch (error) {
    showToast(userErrorText(error))
  }
}
