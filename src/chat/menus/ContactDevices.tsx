import { type DevicesRequest, patchChatScreen, useChatScreen } from '@/chat/chatScreenStore'
import { confirmAction } from '@/core/ask/confirm'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { errorText } from '@/core/errorText'
import { bareJid, sameBareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { OmemoContactDevicesDialog } from '@/crypto/screens/OmemoContactDevicesDialog'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { sendTextWithoutOmemo } from '@/xmpp/sending/plainText'

/** Opens the dialog: never for one's own devices, and with a held text only from the chat on screen. */
export function openOmemoDevices(peer: string, blockedMessage?: ChatMessage): void {
  const { jid, activeJid } = useSession.getState()
  if (!jid || !peer || sameBareJid(peer, jid)) return
  if (blockedMessage) {
    const { mine, from, to } = blockedMessage
    if (!mine || !sameBareJid(activeJid, peer) || !sameBareJid(from, jid) || !sameBareJid(to, peer)) return
  }
  patchChatScreen({ devicesRequest: { account: bareJid(jid), peerJid: bareJid(peer), blockedMessage } })
}

const PLAIN_QUESTION =
  'Сервер сможет прочитать сообщение. Подлинность собеседника не подтверждена сквозным шифрованием. Отправить?'

const mayGoPlain = (message: ChatMessage) => useTextOutbox.getState().plaintextCandidates[message.id] === true

const close = () => patchChatScreen({ devicesRequest: null })

/** The dialog of `openOmemoDevices`. */
export function ContactDevices() {
  const request = useChatScreen((screen) => screen.devicesRequest)
  return request && <RequestedDevices key={request.peerJid} request={request} />
}

function RequestedDevices({ request }: { request: DevicesRequest }) {
  const { account, peerJid, blockedMessage } = request
  const id = blockedMessage?.id ?? ''
  const waitsForTrust = useTextOutbox((outbox) => id in outbox.trustPending)
  const canGoPlain = useTextOutbox((outbox) => id in outbox.plaintextCandidates && outbox.phase[id] !== 'inflight')
  const contact = useSession((session) => findContact(session.contacts, peerJid))
  const name = useChatPrefs((prefs) => (contact ? prefs.displayName(contact, account) : peerJid))

  const isCurrent = () => useChatScreen.getState().devicesRequest === request

  async function sendPlain(message: ChatMessage): Promise<void> {
    if (!mayGoPlain(message) || !(await confirmAction(PLAIN_QUESTION, 'Отправить без шифрования', { danger: true })))
      return
    const { jid, activeJid } = useSession.getState()
    const unchanged = isCurrent() && sameBareJid(jid, account) && sameBareJid(activeJid, peerJid)
    if (!unchanged || !mayGoPlain(message)) return
    try {
      await sendTextWithoutOmemo(message)
      if (isCurrent()) close()
    } catch (error) {
      if (isCurrent()) showToast(errorText(error) || 'Не удалось отправить сообщение', { sticky: true })
    }
  }

  return (
    <OmemoContactDevicesDialog
      peerJid={peerJid}
      peerName={name}
      forSending={waitsForTrust || canGoPlain}
      waitingForTrust={waitsForTrust}
      onSendWithoutOmemo={blockedMessage && canGoPlain ? () => sendPlain(blockedMessage) : undefined}
      onClose={close}
    />
  )
}
