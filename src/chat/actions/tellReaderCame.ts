import { openOmemoDevices } from '@/chat/menus/ContactDevices'
import { chatName } from '@/core/chatprefs/chatName'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { isChatOnScreen } from '@/xmpp/notify/chatVisibility'
import { openNotifiedChat } from '@/xmpp/ports'
import { findOwnMessage } from '@/xmpp/sending/ownMessages'

/** Says that a friend signed in for the first time, and what his text still waits for. In his chat the text says so. */
export function tellReaderCame(chat: string, messageId: string): void {
  const { jid: account, activeJid } = useSession.getState()
  if (!account || isChatOnScreen(account, chat, activeJid)) return
  const compare = () => {
    openNotifiedChat(chat)
    openOmemoDevices(chat, findOwnMessage(messageId, chat))
  }
  const waits = () => findOwnMessage(messageId, chat)?.receipt === 'sending'
  const isSeen = () => isChatOnScreen(account, chat, useSession.getState().activeJid)
  showToast(`${chatName(chat)} уже здесь. Сверьте отпечаток, и ваше сообщение уйдёт.`, {
    until: (end) =>
      useSession.subscribe((now, before) => {
        const mayBeOver = now.messages !== before.messages || now.activeJid !== before.activeJid
        if (mayBeOver && (isSeen() || !waits())) end()
      }),
    action: { label: 'Сверить', onClick: compare },
  })
}
