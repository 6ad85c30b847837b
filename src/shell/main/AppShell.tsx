import { type FormEvent, useState } from 'react'
import { conversationKey } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { NoKeyPrompt } from '@/crypto/backup/NoKeyPrompt'
import { listContactDevices, setContactDeviceTrust } from '@/crypto/manager/deviceListing'
import { Button } from '@/look/controls/Button'
import { Field } from '@/look/controls/Field'
import { LoginScreen } from '@/shell/login/LoginScreen'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { sendChatMessage } from '@/xmpp/sending/sendText'

const NO_MESSAGES: ChatMessage[] = []

/** Confirms every device that the peer shows now. */
async function confirmDevices(peer: string): Promise<void> {
  for (const { deviceId, fingerprint, active } of await listContactDevices(peer))
    if (active) setContactDeviceTrust(peer, deviceId, 'verified', fingerprint)
}

function OpenChat({ account, peer }: { account: string; peer: string }) {
  const messages = useSession((session) => session.messages[conversationKey(account, peer)] ?? NO_MESSAGES)
  const waitsForTrust = useTextOutbox((outbox) => Object.values(outbox.trustPending).includes(peer))
  const [text, setText] = useState('')
  function send(event: FormEvent) {
    event.preventDefault()
    setText('')
    void sendChatMessage(peer, text)
  }
  return (
    <section aria-label="Чат">
      <ol>
        {messages.map((message) => (
          <li key={message.id}>{message.body}</li>
        ))}
      </ol>
      {waitsForTrust && <Button onClick={() => void confirmDevices(peer)}>Доверять устройствам</Button>}
      <form onSubmit={send}>
        <Field label="Сообщение" hideLabel value={text} onChange={(event) => setText(event.target.value)} />
        <Button type="submit" kind="filled">
          Отправить
        </Button>
      </form>
    </section>
  )
}

export function AppShell() {
  const account = useSession((session) => session.jid)
  const contacts = useSession((session) => session.contacts)
  const activeJid = useSession((session) => session.activeJid)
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
      {activeJid && <OpenChat key={activeJid} account={account} peer={activeJid} />}
    </main>
  )
}
