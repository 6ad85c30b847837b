import { useEffect } from 'react'
import { ChatListPane } from '@/chat/list/ChatListPane'
import { OpenChatView } from '@/chat/open/OpenChatView'
import { openChat } from '@/chat/openChat'
import { bareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { NoKeyPrompt } from '@/crypto/backup/NoKeyPrompt'
import { OpenPromptDialog } from '@/look/dialogs/PromptDialog'
import { unlockAudioOnGestures } from '@/shell/duties/unlockAudio'
import { LoginScreen } from '@/shell/login/LoginScreen'
import { ContactDevices, openOmemoDevices } from '@/shell/main/ContactDevices'

export function AppShell() {
  const account = useSession((session) => session.jid)
  const active = useSession((session) => session.contacts.find((contact) => contact.jid === session.activeJid))
  const online = useSession((session) => session.conn === 'online')
  useEffect(() => (online ? unlockAudioOnGestures() : undefined), [online])
  if (!account) return <LoginScreen />
  return (
    <main>
      <NoKeyPrompt />
      <ChatListPane account={bareJid(account)} onOpenChat={openChat} />
      {active && <OpenChatView account={account} contact={active} onTrustRequired={openOmemoDevices} />}
      <ContactDevices />
      <OpenPromptDialog />
    </main>
  )
}
