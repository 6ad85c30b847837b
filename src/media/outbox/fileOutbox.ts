import { userErrorText } from '@/core/errorText'
import { bareJid, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { isRoomJid } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { signal } from '@/core/signal'
import { areFilesKept, forgetFile, forgetFilesOf, keepFile, type WaitingFile } from '@/media/outbox/keptFiles'
import { hasBubble, noteFails, noteGoes, noteLeft, noteWaits } from '@/media/outbox/noteBubble'
import { tryFile } from '@/media/outbox/tryFile'
import { isPermanentUploadError } from '@/media/transport/uploadErrors'
import { DeliveryRefused } from '@/xmpp/outbox/outboxErrors'
import { retryDelayMs } from '@/xmpp/outbox/outboxItems'
import { encryption } from '@/xmpp/ports'
import { awaitsReview } from '@/xmpp/rooms/roomReview'
import { isMucSendReady } from '@/xmpp/rooms/roomState'
import { findOwnMessage } from '@/xmpp/sending/ownMessages'

/*
 * Files that a broken connection kept from going. They wait on the disk, each for its account, and go by themselves:
 * with the next connection, and after growing pauses while one stands.
 */

export interface QueuedFile extends WaitingFile {
  /** Why it didn't go; empty before the first try. */
  error: string
}

interface FileOutboxEntry extends QueuedFile {
  id: string
  attempts: number
}

let entries: readonly FileOutboxEntry[] = []
/** Accounts whose files are being sent. */
const flushing = new Set<string>()
/** Entries that are on their way right now. */
const underway = new Set<string>()
/** A pass waits for encryption to open. */
let heldBack = false
let retryTimer: ReturnType<typeof setTimeout> | undefined
const settledListeners = signal<[id: string, sent: boolean]>()

const currentOwner = () => bareJid(useSession.getState().jid)
/** Whether the account that began something is still the one that is signed in. */
export const isCurrentFileOwner = (owner: string): boolean => owner !== '' && bareJid(owner) === currentOwner()
const isOnline = (owner: string) => isCurrentFileOwner(owner) && useSession.getState().conn === 'online'

const drop = (id: string) => (entries = entries.filter((entry) => entry.id !== id))

/** The user, or somebody who sends it himself, takes the file out. It stays on the disk. */
export function dropFileOutbox(id: string): void {
  drop(id)
}

/** What was recorded stays for the user, who decides; any other file can be picked again. */
function settle(entry: FileOutboxEntry, sent: boolean): void {
  drop(entry.id)
  if (!sent && (entry.spoken || hasBubble(entry))) keepFile({ ...entry, held: true })
  else forgetFile(entry)
  settledListeners.tell(entry.id, sent)
}

/** Tells when an entry left the outbox by itself: it was sent, or it never can be. */
export const onFileSettled = settledListeners.subscribe

/**
 * The new entry's id, or that of its message's; null when another account is signed in by now. `found`: on the disk,
 * where another tab may be about to forget it.
 */
export function enqueueFileOutbox(queued: QueuedFile, { found = false } = {}): string | null {
  if (!isCurrentFileOwner(queued.owner)) return null
  const known = entries.find(({ messageId }) => messageId === queued.messageId)
  if (known) return known.id
  const id = `ob-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`
  const entry = { ...queued, owner: currentOwner(), id, attempts: queued.error ? 1 : 0 }
  entries = [...entries, entry]
  if (!found) keepFile({ ...entry, held: undefined })
  log.info('upload', 'outbox enqueue', { id, to: queued.to, size: queued.file.size, error: queued.error })
  return id
}

/** Whether the entry is on its way right now: dropping it doesn't stop it any more. */
export const isFileUnderway = (id: string): boolean => underway.has(id)

/** How many files the signed-in account waits with. */
export const waitingFileCount = (): number => entries.filter(({ owner }) => owner === currentOwner()).length

/** A room takes nothing from who isn't in it. */
const mayEnter = ({ to }: FileOutboxEntry) => !isRoomJid(to) || (isMucSendReady(to) && !awaitsReview(to))

/** It arrived although its sending failed, or the program ended before that was noted. */
export function hasFileLeft({ messageId, to }: WaitingFile): boolean {
  const message = findOwnMessage(messageId, to)
  return message !== undefined && message.receipt !== 'sending' && message.receipt !== 'failed'
}

async function sendEntry(entry: FileOutboxEntry): Promise<void> {
  const { id, owner } = entry
  const isWanted = () => entries.some((other) => other.id === id)
  if (hasFileLeft(entry)) return settle(entry, true)
  const skipAdd = hasBubble(entry)
  underway.add(id)
  if (skipAdd) noteGoes(entry)
  try {
    await tryFile(entry, isWanted, skipAdd)
    log.info('upload', 'outbox sent', { id })
    if (skipAdd) noteLeft(entry)
    settle(entry, true)
  } catch (error) {
    if (isCurrentFileOwner(owner) && isWanted()) noteFailure(entry, error)
  } finally {
    underway.delete(id)
  }
}

function noteFailure(entry: FileOutboxEntry, error: unknown): void {
  const { id } = entry
  const message = userErrorText(error)
  if (isPermanentUploadError(error) || error instanceof DeliveryRefused) {
    log.warn('upload', 'outbox permanent, not retrying', { id, error })
    if (hasBubble(entry)) noteFails(entry, message)
    settle(entry, false)
    showToast(message)
    return
  }
  const attempts = entry.attempts + 1
  entries = entries.map((other) => (other.id === id ? { ...other, attempts, error: message } : other))
  if (hasBubble(entry)) noteWaits(entry, message)
  if (attempts === 1) void tellWaiting(message)
  log.warn('upload', 'outbox retry later', { id, attempts, error })
}

/** Says that a file goes by itself, and what the user must not do until then. */
export async function tellWaiting(why: string): Promise<void> {
  const kept = await areFilesKept()
  showToast(
    kept
      ? `Файл сохранён, отправим сами: ${why}`
      : `На диске нет места. Отправим файл сами, если не закрывать программу: ${why}`,
  )
}

/** A first try, beside a pass that may be busy with a large file. */
export async function sendQueuedFile(queued: QueuedFile): Promise<void> {
  const id = enqueueFileOutbox(queued)
  const entry = entries.find((other) => other.id === id)
  if (!entry || underway.has(entry.id)) return
  if (mayEnter(entry)) await sendEntry(entry)
  else noteFailure(entry, new Error('Входим в группу'))
  planNext(entry.owner)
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
    entries.find((entry) => entry.owner === owner && !tried.has(entry.id) && !underway.has(entry.id) && mayEnter(entry))
  try {
    for (let entry = next(); entry && isOnline(owner); entry = next()) {
      tried.add(entry.id)
      await sendEntry(entry)
    }
  } finally {
    flushing.delete(owner)
  }
  planNext(owner)
}

/** The file service can be away while the chat's own connection holds: then no new connection comes to start a pass. */
function planNext(owner: string): void {
  clearTimeout(retryTimer)
  const failed = entries.filter((entry) => entry.owner === owner && entry.attempts > 0 && mayEnter(entry))
  if (failed.length === 0 || !isOnline(owner)) return
  heldBack ||= !encryption.canEncrypt()
  const attempts = Math.min(...failed.map((entry) => entry.attempts))
  retryTimer = setTimeout(() => void flushFileOutbox(), retryDelayMs(attempts, Math.random()))
}

/** Encryption opens only after the connection, when the first pass is over. */
export function flushWhenEncryptionOpens(): void {
  if (!heldBack || !encryption.canEncrypt()) return
  heldBack = false
  void flushFileOutbox()
}

function takeOut(messageId: string): FileOutboxEntry | undefined {
  const entry = entries.find((other) => other.messageId === messageId)
  if (!entry) return undefined
  drop(entry.id)
  settledListeners.tell(entry.id, true)
  return entry
}

/** Another tab has sent it. */
export function dropSentElsewhere(messageId: string): void {
  const entry = takeOut(messageId)
  if (entry && hasBubble(entry)) noteLeft(entry)
}

/** The message was deleted before it left; true when nobody else can have it. */
export function dropFileOf(messageId: string): boolean {
  forgetFile({ owner: currentOwner(), messageId })
  const entry = takeOut(messageId)
  return entry !== undefined && !underway.has(entry.id)
}

export function dropFilesTo(peer: string): void {
  for (const { owner, to, messageId } of entries)
    if (owner === currentOwner() && sameBareJid(to, peer)) dropFileOf(messageId)
}

/** The user signs out: his files leave the device with him. */
export async function forgetOwnFiles(): Promise<void> {
  const owner = currentOwner()
  entries = entries.filter((entry) => entry.owner !== owner)
  await forgetFilesOf(owner)
}
