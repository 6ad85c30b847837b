import { OpenChatView } from '@/chat/open/OpenChatView'
import { useSession } from '@/core/session/sessionStore'
import { NoKeyPrompt } from '@/crypto/backup/NoKeyPrompt'
import { listContactDevices, setContactDeviceTrust } from '@/crypto/manager/deviceListing'
import { Button } from '@/look/controls/Button'
import { LoginScreen } from '@/shell/login/LoginScreen'

/** Confirms every device that the peer shows now. */
async function confirmDevices(peer: string): Promise<void> {
  for (const { deviceId, fingerprint, active } of await listContactDevices(peer))
    if (active) setContactDeviceTrust(peer, deviceId, 'verified', fingerprint)
}

export function AppShell() {
  const account = useSession((session) => session.jid)
  const contacts = useSession((session) => session.contacts)
  const active = useSession((session) => session.contacts.find((contact) => contact.jid === session.activeJid))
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
      {active && (
        <OpenChatView account={account} contact={active} onTrustRequired={(peer) => void confirmDevices(peer)} />
      )}
    </main>
  )
}
