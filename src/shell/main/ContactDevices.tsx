import { useEffect, useRef } from 'react'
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

export interface DevicesRequest {
  /** Bare JIDs. */
  account: string
  peerJid: string
  /** The text that encryption holds back. */
  blockedMessage?: ChatMessage
}

/** What may be shown: not one's own devices, and a held text only from the chat on screen. */
export function devicesRequest(peer: string, blockedMessage?: ChatMessage): DevicesRequest | null {
  const { jid, activeJid } = useSession.getState()
  if (!jid || !peer || sameBareJid(peer, jid)) return null
  const request = { account: bareJid(jid), peerJid: bareJid(peer), blockedMessage }
  if (!blockedMessage) return request
  const { mine, from, to } = blockedMessage
  return mine && sameBareJid(activeJid, peer) && sameBareJid(from, jid) && sameBareJid(to, peer) ? request : null
}

const PLAIN_QUESTION =
  'Сервер сможет прочитать сообщение. Подлинность собеседника не подтверждена сквозным шифрованием. Отправить?'

const mayGoPlain = (message: ChatMessage) => useTextOutbox.getState().plaintextCandidates[message.id] === true

/** The contact devices dialog of one request. */
export function ContactDevices({ request, onClose }: { request: DevicesRequest; onClose: () => void }) {
  const { account, peerJid, blockedMessage } = request
  const id = blockedMessage?.id ?? ''
  const waitsForTrust = useTextOutbox((outbox) => id in outbox.trustPending)
  const canGoPlain = useTextOutbox((outbox) => id in outbox.plaintextCandidates && outbox.phase[id] !== 'inflight')
  const contact = useSession((session) => findContact(session.contacts, peerJid))
  const name = useChatPrefs((prefs) => (contact ? prefs.displayName(contact, account) : peerJid))

  const current = useRef<DevicesRequest>(undefined)
  useEffect(() => {
    current.current = request
    return () => {
      current.current = undefined
    }
  }, [request])

  async function sendPlain(message: ChatMessage): Promise<void> {
    if (!mayGoPlain(message) || !(await confirmAction(PLAIN_QUESTION, 'Отправить без шифрования'))) return
    const { jid, activeJid } = useSession.getState()
    const unchanged = current.current === request && sameBareJid(jid, account) && sameBareJid(activeJid, peerJid)
    if (!unchanged || !mayGoPlain(message)) return
    try {
      await sendTextWithoutOmemo(message)
      if (current.current === request) onClose()
    } catch (error) {
      if (current.current === request) showToast(errorText(error) || 'Не удалось отправить сообщение', { sticky: true })
    }
  }

  return (
    <OmemoContactDevicesDialog
      peerJid={peerJid}
      peerName={name}
      forSending={waitsForTrust || canGoPlain}
      waitingForTrust={waitsForTrust}
      onSendWithoutOmemo={blockedMessage && canGoPlain ? () => sendPlain(blockedMessage) : undefined}
      onClose={onClose}
    />
  )
}
