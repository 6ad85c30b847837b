import { sendElsewhere } from '@/chat/actions/sendElsewhere'
import { chatName } from '@/core/chatprefs/chatName'
import { userErrorText } from '@/core/errorText'
import { localPart } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { captureSession } from '@/xmpp/client/captureSession'

/** Sends one contact's address to another chat. What the user calls him is nobody else's business, and least of all his. */
export async function shareContact(shared: string, to: string): Promise<void> {
  const { sameAccount } = captureSession()
  const what = `Контакт «${chatName(shared)}»`
  try {
    const result = await sendElsewhere(to, `Контакт: ${localPart(shared)}\nxmpp:${shared}`, what)
    if (result !== 'queued' && sameAccount())
      showToast(`${what} ${result === 'sent' ? 'отправлен' : 'не отправлен'}: ${chatName(to)}`)
  } catch (error) {
    showToast(userErrorText(error))
  }
}
