import { bareJid, jidDomain, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { isHiddenProtocolBody } from '@/core/protocol/hiddenBody'
import { signalModeKind, signalModeNamespace } from '@/core/protocol/signalIds'
import { findChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { taskQueue } from '@/core/taskQueue'
import { signalChatMode } from '@/crypto/signalmode/chatMode'
import {
  isSignalAvailable,
  pairKey,
  signalChatPair,
  type SignalFrame,
  type SignalOutboxEntry,
  signalShell,
} from '@/crypto/signalmode/signalShell'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'
import { whileConnected } from '@/xmpp/client/whileConnected'
import type { SignalModeKind } from '@/xmpp/ports'
import { DeliveryRefused, ServerFull } from '@/xmpp/outbox/outboxErrors'
import { pingAfter, unlessReturned } from '@/xmpp/sending/sendConfirmed'

/** What every such message shows to programs that can't decrypt it. */
export const SIGNAL_PREVIEW_BODY = '[Encrypted message]'
const SIGNAL_TEXT_LIMIT = 4096
/** Pause before the next try while the server's disk is full. */
const ROOM_PAUSE_MS = 30_000
let nextTry: ReturnType<typeof setTimeout> | undefined

/** All work with the shell's queue: a flush never meets a cancel or another flush. */
const runSignalSerial = taskQueue()
/** Chats whose queue is being dropped. */
const signalCancelsInFlight = new Set<string>()

interface SignalQueue {
  queue(text: { id: string; peer: string; body: string }): Promise<SignalOutboxEntry>
  pending(): Promise<SignalOutboxEntry[]>
  sent(id: string): Promise<unknown>
  open(frame: SignalFrame): Promise<string>
}

/** The shell's queue for an account; none where the mode isn't available. The preview mode has none anywhere. */
export function signalQueueFor(mode: SignalModeKind, account: string, peer?: string): SignalQueue | undefined {
  const shell = signalShell()
  const owner = bareJid(account)
  if (mode !== 'signal-chat' || !shell || (peer !== undefined && !signalChatPair(owner, peer))) return undefined
  return {
    queue: (text) => shell.queue(owner, text),
    pending: () => shell.pending(owner),
    sent: (id) => shell.sent(owner, id),
    open: (frame) => shell.open(owner, frame),
  }
}

const isSignedIn = (account: string): boolean =>
  sameBareJid(useSession.getState().jid, account) && sameBareJid(getLocalJid(), account)

function isBeingCancelled(account: string, peer: string): boolean {
  const pair = signalChatPair(account, peer)
  return pair !== null && signalCancelsInFlight.has(pairKey(pair))
}

/** Hands a message to the shell, which keeps it until it is sent. Throws with a text for the user when it can't. */
export async function sendSignalModeText(
  mode: SignalModeKind,
  account: string,
  peer: string,
  body: string,
  existingId?: string,
): Promise<'sent' | 'queued'> {
  const queue = signalQueueFor(mode, account, peer)
  if (!queue || !isSignedIn(account)) throw new Error('Выбранное шифрование недоступно на этом устройстве')
  if (!body.trim() || body.length > SIGNAL_TEXT_LIMIT || isHiddenProtocolBody(body))
    throw new Error('В этом режиме доступен обычный текст до 4096 знаков')
  const id = existingId ?? `${mode}-${crypto.randomUUID()}`
  if (signalModeKind(id) !== mode) throw new Error('Некорректный идентификатор сообщения')

  const mayGo = () => isSignedIn(account) && !isBeingCancelled(account, peer)
  return runSignalSerial(async () => {
    if (!mayGo()) throw new Error('Защищённая очередь сейчас недоступна')
    const entry = await queue.queue({ id, peer: bareJid(peer), body }).catch((cause: unknown) => {
      throw new Error('Не удалось записать сообщение. Проверьте связанное устройство.', { cause })
    })
    if (!mayGo()) return 'queued'
    addSentSignalMessage(mode, entry)
    try {
      await flushSignalOutbox(mode, account, queue)
      return (await queue.pending()).some((left) => left.id === id) ? 'queued' : 'sent'
    } catch (error) {
      log.warn('msg', 'Signal text stays in native queue', error)
      return 'queued'
    }
  })
}

function addSentSignalMessage(mode: SignalModeKind, { id, body, ts, frame: { from, to } }: SignalOutboxEntry): void {
  const { messages, addMessage } = useSession.getState()
  const known = findChatMessage(messages, from, to, id)
  if (known?.mine && known.cryptoProtocol === mode) return
  addMessage({
    id,
    originId: id,
    from,
    to,
    body,
    ts,
    mine: true,
    encrypted: true,
    mediaKind: 'text',
    receipt: 'sending',
    cryptoProtocol: mode,
  })
}

function signalStanza(mode: SignalModeKind, { id, to, sender, devices }: SignalFrame): Element {
  const xmlns = signalModeNamespace(mode)
  return xml(
    'message',
    { type: 'chat', to, id },
    xml('origin-id', { xmlns: NS.SID, id }),
    xml('body', {}, SIGNAL_PREVIEW_BODY),
    xml('encryption', { xmlns: NS.EME, namespace: xmlns }),
    xml(
      'encrypted',
      { xmlns, sender: String(sender) },
      ...devices.map((device) =>
        xml('device', { jid: device.jid, id: String(device.id), type: String(device.type) }, device.cipher),
      ),
    ),
    xml('store', { xmlns: NS.HINTS }),
    xml('request', { xmlns: NS.RECEIPTS }),
  )
}

/** Sends what waits. What the server doesn't confirm stays in the shell for the next time. */
async function flushSignalOutbox(mode: SignalModeKind, account: string, queue: SignalQueue): Promise<void> {
  const owner = bareJid(account)
  for (const entry of await queue.pending()) {
    if (!isSignedIn(owner)) return
    const { id, frame } = entry
    const pair = signalChatPair(frame.from, frame.to)
    if (frame.id !== id || frame.from !== owner || pair?.peer !== frame.to || signalModeKind(id) !== mode)
      throw new Error('Signal refused an inconsistent outbox entry')
    if (signalCancelsInFlight.has(pairKey(pair))) continue
    addSentSignalMessage(mode, entry)
    const client = getXmpp()
    if (!client || useSession.getState().conn !== 'online') continue

    const stanza = signalStanza(mode, frame)
    const refusal = await unlessReturned(client, stanza, async () => {
      await client.send(stanza)
      const confirmed = pingAfter(client, jidDomain(owner)!)
      await whileConnected(client, confirmed, 'Connection lost before the server had the text')
    }).catch((error: unknown) => {
      if (error instanceof DeliveryRefused || error instanceof ServerFull) return error
      throw error
    })
    if (!isSignedIn(owner) || getXmpp() !== client) return
    const { patchOwnMessage, updateReceipt } = useSession.getState()
    if (refusal instanceof ServerFull) {
      patchOwnMessage(id, { receipt: 'sending', sendError: undefined, returned: undefined })
      clearTimeout(nextTry)
      nextTry = setTimeout(() => void flushAllSignalOutboxes(account), ROOM_PAUSE_MS)
      throw refusal
    }
    await queue.sent(id)
    if (!isSignedIn(owner)) return
    if (refusal) continue // the handler of returned messages has marked it
    patchOwnMessage(id, { sendError: undefined })
    updateReceipt(id, 'sent', frame.to) // never lowers: the peer's receipt may have come first
  }
}

/** After every connection. */
export async function flushAllSignalOutboxes(account: string): Promise<void> {
  const queue = signalQueueFor('signal-chat', account)
  if (!queue || !(await isSignalAvailable(account)) || !isSignedIn(account)) return
  try {
    await runSignalSerial(() => flushSignalOutbox('signal-chat', account, queue))
  } catch (error) {
    log.warn('msg', 'Signal text stays in native queue', error)
  }
}

/** Drops what a chat still has to send. False when something may be left. */
export async function cancelSignalQueue(account: string, peer: string): Promise<boolean> {
  const pair = signalChatPair(account, peer)
  if (!pair) return true
  const shell = signalShell()
  if (!shell || !(await isSignalAvailable(account))) return signalChatMode(account, peer) === null
  const key = pairKey(pair)
  signalCancelsInFlight.add(key)
  try {
    await runSignalSerial(() => shell.cancel(pair.account, pair.peer))
    return true
  } catch (error) {
    log.warn('msg', 'Signal queue not cancelled', error)
    return false
  } finally {
    signalCancelsInFlight.delete(key)
  }
}
