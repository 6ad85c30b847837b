import { useEffect } from 'react'
import { type DevicesRequest, useChatScreen } from '@/chat/chatScreenStore'
import { writeOn } from '@/chat/text/chatEvents'
import { confirmAction } from '@/core/ask/confirm'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { userErrorText } from '@/core/errorText'
import { sameBareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { OmemoContactDevicesDialog } from '@/crypto/screens/OmemoContactDevicesDialog'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { sendTextWithoutOmemo } from '@/xmpp/sending/plainText'

const PLAIN_QUESTION =
  'Сервер сможет прочитать сообщение. Подлинность собеседника не подтверждена сквозным шифрованием. Отправить?'

const mayGoPlain = (message: ChatMessage) => useTextOutbox.getState().plaintextCandidates[message.id] === true

interface RequestedDevicesProps {
  request: DevicesRequest
  close: () => void
}

/** A contact's devices, and what can be done with the message that waits for them. */
export function RequestedDevices({ request, close }: RequestedDevicesProps) {
  const { account, peerJid, blockedMessage, hasClosedFile } = request
  const id = blockedMessage?.id ?? ''
  const waitsForTrust = useTextOutbox((outbox) => id in outbox.trustPending)
  const waitsForReader = useTextOutbox((outbox) => outbox.phase[id] === 'reader')
  const canGoPlain = useTextOutbox((outbox) => id in outbox.plaintextCandidates && outbox.phase[id] !== 'inflight')
  const contact = useSession((session) => findContact(session.contacts, peerJid))
  const name = useChatPrefs((prefs) => (contact ? prefs.displayName(contact, account) : peerJid))

  // What led here stood at the message, and is gone once that is on its way.
  useEffect(() => (id ? () => void setTimeout(writeOn) : undefined), [id])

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
      if (isCurrent()) showToast(userErrorText(error, 'Не удалось отправить сообщение'), { sticky: true })
    }
  }

  return (
    <OmemoContactDevicesDialog
      peerJid={peerJid}
      peerName={name}
      forSending={waitsForTrust || waitsForReader || canGoPlain}
      waitingForTrust={waitsForTrust}
      closedFile={hasClosedFile}
      onSendWithoutOmemo={blockedMessage && canGoPlain ? () => sendPlain(blockedMessage) : undefined}
      onClose={close}
    />
  )
}
