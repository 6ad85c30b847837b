import { errorText, userErrorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { isHiddenProtocolBody } from '@/core/protocol/hiddenBody'
import { signalModeKind } from '@/core/protocol/signalIds'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoomJid } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { timeOfNew } from '@/core/session/storedMessages'
import { keysPlace } from '@/xmpp/client/keysElsewhere'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'
import { AT_ONCE, isParked, OUTBOX_BODY_LIMIT, type OutboxItem, type ReplyTarget } from '@/xmpp/outbox/outboxItems'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { signalMode, type SignalModeKind } from '@/xmpp/ports'
import { isFileLink } from '@/xmpp/receiving/messageMedia'
import { divideText } from '@/xmpp/sending/divideText'
import { findOwnMessage, markReadIfOnScreen, ownMessageRecord } from '@/xmpp/sending/ownMessages'
import { canUsePlainChatMode } from '@/xmpp/sending/plainText'
import { sendProgressStore } from '@/xmpp/sending/sendProgress'
import { transmitEncryptedText } from '@/xmpp/sending/transmitText'

export interface SendOptions {
  replyTo?: ReplyTarget
  /** An own message to send again. */
  existingId?: string
  /** False: sent at once, with one attempt and without the queue. */
  queue?: boolean
  /** Called with the message when it can't be encrypted and may be sent unencrypted. */
  onOmemoBlocked?: (message: ChatMessage) => void
}

export type SendResult = 'sent' | 'queued' | 'failed'

/** More parts would push other messages out of the queue. */
const MAX_PARTS = 20

/** Divides a long text. What programs read, and links to files, must stay in one piece. */
function partsOf(text: string): string[] {
  if (isHiddenProtocolBody(text) || isFileLink(text.trim())) return [text]
  const parts = divideText(text)
  if (parts.length > MAX_PARTS) throw new Error('Текст слишком длинный. Отправьте его файлом.')
  return parts
}

function signalModeOf(account: string, peer: string, { existingId, queue }: SendOptions): SignalModeKind | null {
  if (existingId) return signalModeKind(existingId) ?? findOwnMessage(existingId, peer)?.cryptoProtocol ?? null
  return queue === false || isRoomJid(peer) ? null : signalMode.chatCryptoMode(account, peer)
}

async function sendDirect(account: string, item: OutboxItem, isNew: boolean): Promise<void> {
  const { addMessage, patchOwnMessage } = useSession.getState()
  if (isNew) addMessage(ownMessageRecord(account, item, 'sending'))
  try {
    await transmitEncryptedText(item)
  } catch (error) {
    const message = errorText(error)
    patchOwnMessage(item.id, { receipt: 'failed', sendError: userErrorText(error) })
    sendProgressStore.getState().finishError(item.to, message)
    log.error('msg', 'SEND_FAIL', { id: item.id, ephemeral: true, error: message })
    throw error
  }
}

function requeue(item: OutboxItem): void {
  const outbox = getTextOutbox()
  useSession.getState().patchOwnMessage(item.id, { receipt: 'sending', sendError: undefined, returned: undefined })
  if (outbox.has(item.id)) {
    outbox.retryNow(item.id)
    return
  }
  const own = findOwnMessage(item.id, item.to)
  const quote =
    own?.replyToId && own.replyToFrom
      ? { id: own.replyToId, body: own.replyToBody ?? '', from: own.replyToFrom }
      : item.replyTo
  outbox.enqueue({ ...item, ts: own?.ts ?? item.ts, replyTo: quote })
}

/** Calls `tell` when the message can't be encrypted, before it was ever written to the connection. */
function reportBlocked(account: string, item: OutboxItem, tell: (message: ChatMessage) => void): void {
  /** Answers whether the first attempt is over. */
  const look = (): boolean => {
    const waiting = getTextOutbox().items()
    const queued = waiting.find(({ id }) => id === item.id)
    const blocked = queued?.omemoBlocked && (isParked(queued) || queued.wireAttempted === false)
    // Behind a message that waits for its reader it may take days: the user isn't asked out of the blue then.
    const isStuck = ({ is, for: lack }: OutboxItem['state']) => is === 'due' && lack && lack !== 'keys'
    const stuck = () => waiting.some(({ state, to }) => isStuck(state) && to === item.to)
    if (!blocked) return !queued || queued.attempts > 0 || stuck()
    if (bareJid(useSession.getState().jid) !== bareJid(account) || !canUsePlainChatMode(item.to)) return true
    const message = findOwnMessage(item.id, item.to)
    if (message && !message.retracted) tell(message)
    return true
  }
  // Right after a sign-in the message still waits for the keys.
  if (look()) return
  const stop = useTextOutbox.subscribe(() => {
    if (look()) stop()
  })
}

/** Sends a message, or queues it until it can be encrypted and sent. All text messages go through here. */
export async function sendChatMessage(to: string, text: string, options: SendOptions = {}): Promise<SendResult> {
  const { existingId, replyTo } = options
  const { jid: account, conn, addMessage } = useSession.getState()
  log.marker('SEND_BEGIN', { peer: to, length: text.length, account })
  if (!account) {
    log.error('msg', 'SEND_ABORT no jid')
    throw new Error('No JID')
  }
  const peer = bareJid(to)
  if (replyTo && signalModeKind(replyTo.id)) throw new Error('Цитирование этого сообщения пока недоступно')
  const mode = signalModeOf(account, peer, options)
  if (mode) {
    if (replyTo || /^aesgcm:\/\//i.test(text.trim()))
      throw new Error('Для цитаты или вложения переключите шифрование чата на OMEMO.')
    if (!existingId) markReadIfOnScreen(peer)
    return signalMode.sendText(mode, peer, text, existingId)
  }
  const itemOf = (body: string): OutboxItem => ({
    id: existingId ?? makeId('m'),
    to: peer,
    body: body.slice(0, OUTBOX_BODY_LIMIT), // the chat must not show more than is sent
    ts: timeOfNew(peer),
    replyTo,
    state: AT_ONCE,
    attempts: 0,
  })
  if (options.queue === false) {
    await sendDirect(account, itemOf(text), !existingId)
    return 'sent'
  }
  const outbox = getTextOutbox()
  const [first = text, ...others] = existingId ? [text] : partsOf(text)
  const item = itemOf(first)
  if (existingId) requeue(item)
  else {
    const enqueue = (part: OutboxItem) => {
      addMessage(ownMessageRecord(account, part, 'sending'))
      outbox.enqueue({ ...part, wireAttempted: false })
    }
    enqueue(item)
    // All parts are queued before the first is sent, or the next message could come between.
    for (const body of others) enqueue({ ...itemOf(body), replyTo: undefined })
  }
  log.info('msg', 'SEND_QUEUED', { id: item.id, peer, conn, parts: others.length + 1 })
  if (!existingId) markReadIfOnScreen(peer)
  await outbox.flush(peer)
  // Only the tab with the keys can do something about it.
  if (!existingId && options.onOmemoBlocked && !keysPlace().elsewhere)
    reportBlocked(account, item, options.onOmemoBlocked)
  const queued = outbox.items().find(({ id }) => id === item.id)
  return queued ? (queued.state.is === 'failed' ? 'failed' : 'queued') : 'sent'
}
