import { useCallback, useEffect, useState } from 'react'
import { OpenChatView } from '@/chat/open/OpenChatView'
import { sameBareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { NoKeyPrompt } from '@/crypto/backup/NoKeyPrompt'
import { Button } from '@/look/controls/Button'
import { OpenPromptDialog } from '@/look/dialogs/PromptDialog'
import { unlockAudioOnGestures } from '@/shell/duties/unlockAudio'
import { LoginScreen } from '@/shell/login/LoginScreen'
import { ContactDevices, devicesRequest, type DevicesRequest } from '@/shell/main/ContactDevices'

export function AppShell() {
  const account = useSession((session) => session.jid)
  const contacts = useSession((session) => session.contacts)
  const active = useSession((session) => session.contacts.find((contact) => contact.jid === session.activeJid))
  const [devicesOf, setDevicesOf] = useState<DevicesRequest | null>(null)
  const openOmemoDevices = useCallback((peer: string, blocked?: ChatMessage) => {
    const request = devicesRequest(peer, blocked)
    if (request) setDevicesOf(request)
  }, [])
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
      {devicesOf && sameBareJid(devicesOf.account, account) && (
        <ContactDevices key={devicesOf.peerJid} request={devicesOf} onClose={() => setDevicesOf(null)} />
      )}
      <OpenPromptDialog />
    </main>
  )
}
