import { errorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import type { MediaKind } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { UploadError } from '@/media/transport/uploadErrors'
import { encryption } from '@/xmpp/ports'
import { isRoomJid } from '@/xmpp/rooms/roomJid'
import { isMucSendReady } from '@/xmpp/rooms/roomState'
import { sendFileMessage } from '@/xmpp/sending/sendFile'

/*
 * Files that a broken line kept from going. They wait in memory, each for its account, and go by themselves; a
 * restart forgets them.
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
  /** Of the message that was tried: with the same id, one that arrived unconfirmed isn't shown twice. */
  messageId?: string
}

interface Entry extends QueuedFile {
  id: string
  attempts: number
  messageId: string
}

let entries: readonly Entry[] = []
/** Accounts whose files are being sent. */
const flushing = new Set<string>()
let sending: string | null = null
/** A pass waits for encryption to open. */
let heldBack = false
const settledListeners = new Set<(id: string, sent: boolean) => void>()

const currentOwner = () => bareJid(useSession.getState().jid)
const isOnline = (owner: string) => currentOwner() === owner && useSession.getState().conn === 'online'

const remove = (id: string) => {
  entries = entries.filter((entry) => entry.id !== id)
}

function settle(id: string, sent: boolean): void {
  remove(id)
  for (const listener of settledListeners) listener(id, sent)
}

/** Tells when an entry left the outbox by itself: it was sent, or it never can be. */
export function onFileSettled(listener: (id: string, sent: boolean) => void): () => void {
  settledListeners.add(listener)
  return () => void settledListeners.delete(listener)
}

/** The new entry's id; null when another account is signed in by now. */
export function enqueueFileOutbox(queued: QueuedFile): string | null {
  const owner = bareJid(queued.owner)
  if (!owner || owner !== currentOwner()) return null
  const id = `ob-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
  entries = [...entries, { ...queued, owner, id, attempts: 1, messageId: queued.messageId ?? makeId('m') }]
  log.info('upload', 'outbox enqueue', { id, to: queued.to, size: queued.file.size, error: queued.error })
  return id
}

export const dropFileOutbox = remove

/** The entry that is on its way right now: dropping it doesn't stop it any more. */
export const sendingFileId = (): string | null => sending

async function sendEntry(entry: Entry): Promise<void> {
  const { id, owner, to, file, name, mime, mediaKind, messageId } = entry
  sending = id
  try {
    await sendFileMessage(to, file, name, mime, { mediaKind, existingId: messageId })
    log.info('upload', 'outbox sent', { id })
    settle(id, true)
  } catch (error) {
    if (currentOwner() !== owner) return
    const message = errorText(error)
    if (error instanceof UploadError && error.permanent) {
      log.warn('upload', 'outbox permanent, not retrying', { id, message })
      settle(id, false)
      showToast(message)
      return
    }
    const attempts = entry.attempts + 1
    entries = entries.map((other) => (other.id === id ? { ...other, attempts, error: message } : other))
    log.warn('upload', 'outbox retry later', { id, attempts, message })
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
}

/** Encryption opens only after the connection, when the first pass is over. */
export function flushWhenEncryptionOpens(): void {
  if (!heldBack || !encryption.canEncrypt()) return
  heldBack = false
  void flushFileOutbox()
}
