import { type Bytes, fromBase64, toHex } from '@/core/bytes'
import { userErrorText } from '@/core/errorText'
import { gunzipBytes } from '@/core/gzip'
import { bareJid, isChatOf, localPart, peerOfKey, sameBareJid } from '@/core/jid'
import { decisionsRestored } from '@/core/decisionCopy'
import { log } from '@/core/log/logger'
import { platformBridge } from '@/core/platform/bridgeTypes'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findContact } from '@/core/session/contactList'
import { deletedHere, isAmong } from '@/core/session/deletedHere'
import { passesHiddenChat } from '@/core/session/hiddenChats'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { wait } from '@/core/wait'
import { getFingerprint } from '@/crypto/manager/deviceListing'
import { isReady } from '@/crypto/manager/readiness'
import { HISTORY_RECEIVE_TIMEOUT_MS, type HistoryTransferArchive } from '@/crypto/transfer/historyArchive'
import { noteStray, transferTaker } from '@/crypto/transfer/noticeDoor'
import { takeOverHistory } from '@/crypto/transfer/takeOverHistory'
import { encodeTransferCode } from '@/crypto/transfer/transferCode'
import {
  deriveTransferKey,
  exportTransferPublicKey,
  generateTransferKeyPair,
  importTransferPublicKey,
  openTransferArchive,
  sha256Hex,
} from '@/crypto/transfer/transferCrypto'
import { takeRoomPeople } from '@/crypto/trust/roomPeople'
import type { Element } from '@/xmpp/client/createXmppClient'

const RETRY_MS = 3000
/** Counted while connected; offline it waits. */
const MOST_TRIES = 5

export interface ReceivedHistory {
  chats: number
  messages: number
  /** Only the last messages of each chat. */
  partial?: boolean
}

/** The first of `onDone` and `onError` is the last call. */
interface ReceiveCallbacks {
  onStatus: (text: string) => void
  onDone: (received: ReceivedHistory) => void
  onError: (text: string) => void
}

interface HistoryReceiveSession extends ReceiveCallbacks {
  id: string
  account: string
  privateKey: CryptoKey
  /** A notice came. */
  notified: boolean
  expiry: ReturnType<typeof setTimeout>
}

/** Those that still wait or receive. Whoever takes one out ends it; the others then do nothing. */
const historyReceiveSessions = new Map<string, HistoryReceiveSession>()

/** Ends a session; false when it had ended before. */
function settle(session: HistoryReceiveSession): boolean {
  clearTimeout(session.expiry)
  return historyReceiveSessions.delete(session.id)
}

const isOpen = (session: HistoryReceiveSession): boolean => historyReceiveSessions.has(session.id)

async function ownFingerprint(): Promise<string | undefined> {
  const own = isReady() ? await getFingerprint() : null
  return own?.fingerprint.replace(/\s/g, '').toUpperCase()
}

/** Waits for the history that another device of the account sends after it read the code. */
export async function startHistoryReceive(
  callbacks: ReceiveCallbacks,
): Promise<{ id: string; payload: string; expiresAt: number }> {
  const account = bareJid(useSession.getState().jid)
  const id = toHex(crypto.getRandomValues(new Uint8Array(16)))
  const { privateKey, publicKey } = await generateTransferKeyPair()
  const k = await exportTransferPublicKey(publicKey)
  const fp = await ownFingerprint()
  const expiry = setTimeout(() => {
    if (historyReceiveSessions.delete(id))
      callbacks.onError('Время ожидания вышло. Покажите код заново и повторите перенос.')
  }, HISTORY_RECEIVE_TIMEOUT_MS)
  historyReceiveSessions.set(id, { ...callbacks, id, account, privateKey, notified: false, expiry })
  transferTaker.connect(takeTransfer)
  log.info('transfer', 'receive session started', { id, hasFp: fp !== undefined })
  return {
    id,
    payload: encodeTransferCode({ id, k, ...(fp && { fp }) }),
    expiresAt: Date.now() + HISTORY_RECEIVE_TIMEOUT_MS,
  }
}

/** Ends a session without a word to its callbacks. */
export function closeHistoryReceive(id: string): void {
  const session = historyReceiveSessions.get(id)
  if (session) settle(session)
}

/** Later notices are copies: it was sent to the account and to each of its devices. */
function takeTransfer(transfer: Element): void {
  const { id = '' } = transfer.attrs
  const session = historyReceiveSessions.get(id)
  if (!session || session.notified) return noteStray(transfer)
  session.notified = true
  void receive(session, transfer)
}

async function receive(session: HistoryReceiveSession, transfer: Element): Promise<void> {
  try {
    await completeHistoryReceive(session, transfer)
  } catch (error) {
    if (!settle(session)) return
    log.warn('transfer', 'receive failed', error)
    session.onError(userErrorText(error))
  }
}

async function completeHistoryReceive(session: HistoryReceiveSession, { attrs }: Element): Promise<void> {
  const { url, spub, sha } = attrs
  if (!url || !spub || !sha) throw new Error('В сообщении переноса не хватает полей.')
  const report = (text: string) => isOpen(session) && session.onStatus(text)
  report('Скачиваю архив…')
  const sealed = await fetchWhileOpen(session, url)
  if ((await sha256Hex(sealed)) !== sha.toLowerCase())
    throw new Error('Хеш архива не сошёлся – файл повреждён или подменён')

  report('Расшифровываю…')
  const key = await deriveTransferKey(session.privateKey, await importTransferPublicKey(spub), session.id)
  const json = new TextDecoder().decode(await gunzipBytes(await openTransferArchive(key, sealed)))
  const archive = JSON.parse(json) as Partial<HistoryTransferArchive> | null
  if (archive?.v !== 1 || !archive.chats) throw new Error('Неизвестный формат архива')
  await decisionsRestored()
  if (!isOpen(session)) return
  if (!sameBareJid(useSession.getState().jid, session.account))
    throw new Error('Аккаунт сменился. История не перенесена.')

  report('Импортирую историю…')
  const received = importArchive(session.account, archive.chats)
  if (settle(session)) session.onDone({ ...received, partial: archive.partial })
}

class ArchiveRefused extends Error {}

/** Fetched by the page, else by the shell, which no server's CORS rules can stop. */
async function fetchTransferArchive(url: string): Promise<Bytes> {
  try {
    const response = await fetch(url)
    if (!response.ok) throw new ArchiveRefused(`HTTP ${response.status}`)
    return new Uint8Array(await response.arrayBuffer())
  } catch (error) {
    const answer = await platformBridge()?.netFetch?.({ url, responseType: 'arrayBuffer' })
    if (!answer) throw error
    const { ok, bytes, base64, status, error: reason } = answer
    if (ok && (bytes || base64)) return bytes ?? fromBase64(base64!)
    const text = reason || `HTTP ${status ?? '?'}`
    if (status && !ok) throw new ArchiveRefused(text, { cause: error })
    log.info('transfer', 'no archive by the shell either', text)
    throw error // a shell's own message for a lost connection is meant for developers
  }
}

/** A lost connection costs another try, not a new code. */
async function fetchWhileOpen(session: HistoryReceiveSession, url: string): Promise<Bytes> {
  for (let left = MOST_TRIES; ;) {
    try {
      return await fetchTransferArchive(url)
    } catch (error) {
      if (useSession.getState().conn === 'online') left--
      if (error instanceof ArchiveRefused || !isOpen(session) || left === 0) throw error
      log.info('transfer', 'archive download broke, trying again', error)
    }
    await wait(RETRY_MS)
  }
}

/** On the sending device these may still have been in the queue; here nothing sends them any more. */
const arrived = (message: ChatMessage): ChatMessage =>
  message.receipt === 'sending' ? { ...message, receipt: 'sent' } : message

/** The other device knows nothing of what was deleted here, and of the chats that were removed. */
function withoutDeleted(account: string, peer: string, messages: readonly ChatMessage[]): ChatMessage[] {
  const isDeleted = deletedHere('archive', account, peer)
  return messages.filter((message) => !isDeleted(message) && passesHiddenChat(account, peer, message, 'archive'))
}

/** What was deleted on the other device, this one may have as messages that will never open. */
function removeDeletedThere(peer: string, deleted: readonly string[] = []): void {
  const names = new Set(deleted)
  const { deleteMessageLocal } = useSession.getState()
  for (const message of messagesWith(peer))
    if (message.omemoError && isAmong(names, message)) deleteMessageLocal(peer, message)
}

function importArchive(account: string, archived: HistoryTransferArchive['chats']) {
  for (const [key, { people }] of Object.entries(archived))
    if (people && isChatOf(account, key)) takeRoomPeople(account, peerOfKey(account, key), people)
  const taken = Object.entries(archived).flatMap(([key, chat]) => {
    const messages = isChatOf(account, key) ? withoutDeleted(account, peerOfKey(account, key), chat.messages) : []
    return messages.length > 0 ? [[key, { ...chat, messages }] as const] : []
  })
  const chats = Object.fromEntries(taken.map(([key, { messages }]) => [key, messages.map(arrived)]))
  const result = takeOverHistory(account, chats)
  for (const [key, { deleted }] of taken) removeDeletedThere(peerOfKey(account, key), deleted)
  // The import made contacts of people who had none here.
  for (const [key, { name }] of taken) if (name) nameContact(peerOfKey(account, key), name)
  const messages = taken.reduce((sum, [, chat]) => sum + chat.messages.length, 0)
  log.info('transfer', 'import done', { chats: taken.length, messages, ...result })
  return { chats: taken.length, messages }
}

function nameContact(jid: string, name: string): void {
  const { contacts, setContactName } = useSession.getState()
  const current = findContact(contacts, jid)?.name
  if (!current || current === jid || current === localPart(jid)) setContactName(jid, name)
}
