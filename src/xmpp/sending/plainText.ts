import { userErrorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { isHiddenProtocolBody } from '@/core/protocol/hiddenBody'
import { omemoFallbackBody } from '@/core/protocol/omemoElements'
import { signalModeKind } from '@/core/protocol/signalIds'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoomJid } from '@/core/session/contactOf'
import { detectMediaKind } from '@/core/session/mediaKind'
import { useSession } from '@/core/session/sessionStore'
import { timeOfNew } from '@/core/session/storedMessages'
import { captureSession, type SameConnection } from '@/xmpp/client/captureSession'
import { xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { StanzaTooLarge } from '@/xmpp/client/frameSize'
import { getLocalJid, getXmpp, secureTransportClients } from '@/xmpp/client/sessionRuntime'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'
import { ServerFull } from '@/xmpp/outbox/outboxErrors'
import type { OutboxItem } from '@/xmpp/outbox/outboxItems'
import { isPlainChatMode, signalMode } from '@/xmpp/ports'
import { findOwnMessage, markReadIfOnScreen } from '@/xmpp/sending/ownMessages'
import { sendConfirmed } from '@/xmpp/sending/sendConfirmed'
import { hasIllegalXmlChars, originIdChild } from '@/xmpp/sending/textStanza'

/** Whether messages to that address may be sent unencrypted at all: to a person, not to a room or oneself. */
export function canUsePlainChatMode(jid: string): boolean {
  const { jid: account } = useSession.getState()
  const peer = bareJid(jid)
  if (!account || peer === bareJid(account) || !/^[^\s/@]+@[^\s/@]+$/.test(peer)) return false
  return !isRoomJid(peer) && signalMode.chatCryptoMode(account, peer) === null
}

function isPlainTextEligible(text: string, id: string): boolean {
  if (!text.trim() || detectMediaKind(text.trim()) !== 'text' || /aesgcm:\/\//i.test(text)) return false
  return !hasIllegalXmlChars(text) && !omemoFallbackBody(text) && !isHiddenProtocolBody(text, { id })
}

const isStillSignedIn = (account: string) =>
  bareJid(useSession.getState().jid) === bareJid(account) && bareJid(getLocalJid()) === bareJid(account)

/** The account's current client; throws unless its connection is encrypted. */
function requireSecureClient(account: string): XmppClient {
  const client = getXmpp()
  const online = useSession.getState().conn === 'online'
  if (client && online && secureTransportClients.has(client) && isStillSignedIn(account)) return client
  throw new Error('Для отправки сейчас нужно подключение к серверу.')
}

/** `help` asks the recipient to confirm devices, so that the next message can be encrypted. */
async function sendPlainStanza(
  client: XmppClient,
  peer: string,
  id: string,
  text: string,
  help: boolean,
): Promise<void> {
  const stanza = xml(
    'message',
    { type: 'chat', to: bareJid(peer), id },
    originIdChild(id),
    xml('body', {}, text),
    help && xml('omemo-help', { xmlns: NS.OMEMO_HELP }),
    xml('request', { xmlns: NS.RECEIPTS }),
  )
  try {
    await sendConfirmed(client, stanza)
  } catch (error) {
    if (error instanceof StanzaTooLarge || error instanceof ServerFull) throw error
    throw new Error('Не удалось отправить сообщение. Проверьте подключение.', { cause: error })
  }
}

/**
 * Sends a message in a chat where the user switched encryption off. One that may have arrived is sent again under its
 * `id`.
 */
export async function sendPlainChatText(account: string, to: string, text: string, id: string): Promise<void> {
  const peer = bareJid(to)
  if (!canUsePlainChatMode(peer) || !isPlainChatMode(account, peer) || !isPlainTextEligible(text, id))
    throw new Error('Без шифрования можно отправить только обычный текст в личном чате.')
  await sendPlainStanza(requireSecureClient(account), peer, id, text, false)
  if (!isStillSignedIn(account)) return
  useSession.getState().addMessage({
    id,
    from: bareJid(account),
    to: peer,
    body: text,
    ts: timeOfNew(peer),
    mine: true,
    mediaKind: 'text',
    encrypted: false,
    receipt: 'sent',
  })
  markReadIfOnScreen(peer)
}

/** Throws if the message or the session changed since the user agreed. */
function checkUnchanged(message: ChatMessage, item: OutboxItem, sameConnection: SameConnection): void {
  const own = findOwnMessage(message.id, message.to)
  const waiting = own && !own.retracted && !own.encrypted && (own.receipt === 'sending' || own.receipt === 'failed')
  const same = bareJid(item.to) === bareJid(message.to) && item.body === message.body && item.body === own?.body
  if (!sameConnection() || !waiting || !same || !isPlainTextEligible(item.body, item.id))
    throw new Error('Сообщение изменилось или больше недоступно для отправки.')
}

/** Sends exactly this waiting message once without encryption, after the user agreed. */
export async function sendTextWithoutOmemo(message: ChatMessage): Promise<void> {
  if (!canUsePlainChatMode(message.to) || signalModeKind(message.id))
    throw new Error('Без шифрования можно отправить только текст в личном чате.')
  const client = requireSecureClient(message.from)
  const { sameConnection } = captureSession()
  const { patchOwnMessage, updateReceipt } = useSession.getState()
  await getTextOutbox().sendWithoutOmemoOnce(message.id, async (item, noteLeaving) => {
    checkUnchanged(message, item, sameConnection)
    noteLeaving()
    try {
      await sendPlainStanza(client, item.to, item.id, item.body, true)
    } catch (error) {
      if (sameConnection()) patchOwnMessage(item.id, { receipt: 'failed', sendError: userErrorText(error) })
      throw error
    }
  })
  if (!sameConnection()) return
  patchOwnMessage(message.id, { encrypted: false, sendError: undefined })
  updateReceipt(message.id, 'sent', message.to)
}
