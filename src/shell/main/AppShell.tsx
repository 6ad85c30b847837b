import { useEffect } from 'react'
import { OpenChatView } from '@/chat/open/OpenChatView'
import { useSession } from '@/core/session/sessionStore'
import { NoKeyPrompt } from '@/crypto/backup/NoKeyPrompt'
import { Button } from '@/look/controls/Button'
import { OpenPromptDialog } from '@/look/dialogs/PromptDialog'
import { unlockAudioOnGestures } from '@/shell/duties/unlockAudio'
import { LoginScreen } from '@/shell/login/LoginScreen'
import { ContactDevices, openOmemoDevices } from '@/shell/main/ContactDevices'

export function AppShell() {
  const account = useSession((session) => session.jid)
  const contacts = useSession((session) => session.contacts)
  const active = useSession((session) => session.contacts.find((contact) => contact.jid === session.activeJid))
  const online = useSession((session) => session.conn === 'online')
  useEffect(() => (online ? unlockAudioOnGestures() : undefined), [online])
  if (!account) return <LoginScreen />
  return (
    <main>
      <NoKeyPrompt />
      <nav aria-label="Чаты">
        {contacts.map((contact) => (
          <Button key={contact.jid} onClick={() => useSession.getState().setActive(contact.jid)}>
            {contact.name}
          </Button>
        ))}
      </nav>
      {active && <OpenChatView account={account} contact={active} onTrustRequired={openOmemoDevices} />}
      <ContactDevices />
      <OpenPromptDialog />
    </main>
  )
}
