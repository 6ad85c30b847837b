import { userErrorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { detectPlatform } from '@/core/platform/detect'
import type { MediaKind } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { signal } from '@/core/signal'
import { isPermanentUploadError } from '@/media/transport/uploadErrors'
import { DeliveryRefused } from '@/xmpp/outbox/outboxErrors'
import { retryDelayMs } from '@/xmpp/outbox/outboxItems'
import { encryption } from '@/xmpp/ports'
import { isRoomJid } from '@/xmpp/rooms/roomJid'
import { isMucSendReady } from '@/xmpp/rooms/roomState'
import { sendFileMessage } from '@/xmpp/sending/sendFile'

/*
 * Files that a broken line kept from going. They wait in memory, each for its account, and go by themselves: with
 * the next connection, and after growing pauses while one stands. A restart forgets them.
 */

export interface QueuedFile {
  /** The account that sends it. */
  owner: string
  /** A contact or a room. */
  to: string
  file: Blob
  name: string
  mime: string
  /** Without one, the file's own. */
  mediaKind?: MediaKind
  /** Why it didn't go. */
  error: string
  /** The same for every try: a message that arrived unconfirmed isn't shown twice. */
  messageId: string
}

interface FileOutboxEntry extends QueuedFile {
  id: string
  attempts: number
}

let entries: readonly FileOutboxEntry[] = []
/** Accounts whose files are being sent. */
const flushing = new Set<string>()
let sending: string | null = null
/** A pass waits for encryption to open. */
let heldBack = false
let retryTimer: ReturnType<typeof setTimeout> | undefined
const settledListeners = signal<[id: string, sent: boolean]>()

const currentOwner = () => bareJid(useSession.getState().jid)
/** Whether the account that began something is still the one that is signed in. */
export const isCurrentFileOwner = (owner: string): boolean => owner !== '' && bareJid(owner) === currentOwner()
const isOnline = (owner: string) => isCurrentFileOwner(owner) && useSession.getState().conn === 'online'

/** Leaving a web page forgets what waits. A shell's window might no longer close if it asked. */
const askBeforeLeaving = (event: BeforeUnloadEvent) => event.preventDefault()

function keepEntries(next: readonly FileOutboxEntry[]): void {
  entries = next
  if (detectPlatform() !== 'web') return
  if (next.length > 0) window.addEventListener('beforeunload', askBeforeLeaving)
  else window.removeEventListener('beforeunload', askBeforeLeaving)
}

export function dropFileOutbox(id: string): void {
  keepEntries(entries.filter((entry) => entry.id !== id))
}

function settle(id: string, sent: boolean): void {
  dropFileOutbox(id)
  settledListeners.tell(id, sent)
}

/** Tells when an entry left the outbox by itself: it was sent, or it never can be. */
export const onFileSettled = settledListeners.subscribe

/** The new entry's id; null when another account is signed in by now. */
export function enqueueFileOutbox(queued: QueuedFile): string | null {
  if (!isCurrentFileOwner(queued.owner)) return null
  const id = `ob-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
  keepEntries([...entries, { ...queued, owner: currentOwner(), id, attempts: 1 }])
  log.info('upload', 'outbox enqueue', { id, to: queued.to, size: queued.file.size, error: queued.error })
  return id
}

/** The entry that is on its way right now: dropping it doesn't stop it any more. */
export const sendingFileId = (): string | null => sending

async function sendEntry(entry: FileOutboxEntry): Promise<void> {
  const { id, owner, to, file, name, mime, mediaKind, messageId } = entry
  sending = id
  try {
    await sendFileMessage(to, file, name, mime, { mediaKind, existingId: messageId })
    log.info('upload', 'outbox sent', { id })
    settle(id, true)
  } catch (error) {
    if (!isCurrentFileOwner(owner)) return
    const message = userErrorText(error)
    if (isPermanentUploadError(error) || error instanceof DeliveryRefused) {
      log.warn('upload', 'outbox permanent, not retrying', { id, error })
      settle(id, false)
      showToast(message)
      return
    }
    const attempts = entry.attempts + 1
    entries = entries.map((other) => (other.id === id ? { ...other, attempts, error: message } : other))
    log.warn('upload', 'outbox retry later', { id, attempts, error })
  } finally {
    if (sending === id) sending = null
  }
}

/** Sends the signed-in account's files, each once, as far as the connection allows now. */
export async function flushFileOutbox(): Promise<void> {
  const owner = currentOwner()
  if (!owner || flushing.has(owner) || !entries.some((entry) => entry.owner === owner)) return
  if (!encryption.canEncrypt()) {
    heldBack = true
    return
  }
  flushing.add(owner)
  const tried = new Set<string>()
  // Looked up anew each time: a file that is queued meanwhile goes in the same pass.
  const next = () =>
    entries.find(
      (entry) => entry.owner === owner && !tried.has(entry.id) && (!isRoomJid(entry.to) || isMucSendReady(entry.to)),
    )
  try {
    for (let entry = next(); entry && isOnline(owner); entry = next()) {
      tried.add(entry.id)
      await sendEntry(entry)
    }
  } finally {
    flushing.delete(owner)
  }
  if (isOnline(owner)) retryLater(entries.filter(({ id }) => tried.has(id)))
}

/** The file service can be away while the chat's own line holds: then no new connection comes to start a pass. */
function retryLater(failed: readonly FileOutboxEntry[]): void {
  clearTimeout(retryTimer)
  if (failed.length === 0) return
  const attempts = Math.min(...failed.map((entry) => entry.attempts))
  retryTimer = setTimeout(() => void flushFileOutbox(), retryDelayMs(attempts, Math.random()))
}

/** Encryption opens only after the connection, when the first pass is over. */
export function flushWhenEncryptionOpens(): void {
  if (!heldBack || !encryption.canEncrypt()) return
  heldBack = false
  void flushFileOutbox()
}
