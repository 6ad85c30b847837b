import { perAccount } from '@/core/account/perAccount'
import { answerWithin } from '@/core/answerWithin'
import { userErrorText } from '@/core/errorText'
import { bareJid, sameBareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { observableStore } from '@/core/observableStore'
import { holdPage } from '@/core/pageHolds'
import { steadyNow } from '@/core/serverTime'
import { isRoomJid } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { timeOfNew } from '@/core/session/storedMessages'
import { signal } from '@/core/signal'
import {
  areFilesKept,
  forgetFile,
  forgetFilesOf,
  isStored,
  keepFile,
  keptMessages,
  linkOf,
  mayHaveLeft,
  type WaitingFile,
} from '@/media/outbox/keptFiles'
import { noteFileGoes, noteFileSafe } from '@/media/outbox/lostFiles'
import { hasBubble, noteFails, noteGoes, noteLeft, noteWaits } from '@/media/outbox/noteBubble'
import { tryFile } from '@/media/outbox/tryFile'
import { isPermanentUploadError, ServiceAway } from '@/media/transport/uploadErrors'
import { DeliveryRefused } from '@/xmpp/outbox/outboxErrors'
import { retryDelayMs } from '@/xmpp/outbox/outboxItems'
import { activeTextOutbox } from '@/xmpp/outbox/textOutbox'
import { encryption } from '@/xmpp/ports'
import { awaitsReview } from '@/xmpp/rooms/roomReview'
import { isMucSendReady } from '@/xmpp/rooms/roomState'
import { findOwnMessage } from '@/xmpp/sending/ownMessages'

/*
 * Every file that was sent and hasn't left: with the press it has its chat and the id of its message. It is tried at
 * once. What a broken connection kept from going waits on the disk, and goes by itself: with the next connection, and
 * after growing pauses while one stands. What never can go by itself stays for the user, who decides.
 */

export interface OutboxFile extends WaitingFile {
  /** How many tries have failed. */
  attempts: number
  /** Bytes that the service counted in vain. */
  spent: number
  /** Why it hasn't left; empty while its first try lasts. */
  error: string
  /** When it may be tried again, by `steadyNow()`. */
  nextAt: number
  /** The user is asked whether it shall go directly to the other device. The reason, if there is one. */
  offered?: string
  /** The other device is asked whether it takes it. */
  lent: boolean
  /** A later one got through and this one didn't: nothing waits for it any more. */
  overtaken: boolean
}

/** In the order of sending, those of other accounts that were here too. */
export const useFileOutbox = observableStore<{ files: readonly OutboxFile[] }>(() => ({ files: [] }))

const allFiles = () => useFileOutbox.getState().files
const findFile = (messageId: string) => allFiles().find((file) => file.messageId === messageId)
const change = (messageId: string, changes: Partial<OutboxFile>) =>
  useFileOutbox.setState({
    files: allFiles().map((file) => (file.messageId === messageId ? { ...file, ...changes } : file)),
  })
const drop = (messageId: string) =>
  useFileOutbox.setState({ files: allFiles().filter((file) => file.messageId !== messageId) })

/** Accounts whose waiting files are being sent, the large ones and the others each by themselves. */
const flushing = new Set<string>()
/** Files that somebody sends right now, or once the one before has left. */
const inHand = new Set<string>()
/** The tries that are under way, by message. */
const tries = new Map<string, Promise<string>>()
/** A pass waits for encryption to open. */
let heldBack = false
let retryTimer: ReturnType<typeof setTimeout> | undefined

const currentOwner = () => bareJid(useSession.getState().jid)
/** Whether the account that began something is still the one that is signed in. */
export const isCurrentFileOwner = (owner: string): boolean => owner !== '' && bareJid(owner) === currentOwner()
const isOnline = (owner: string) => isCurrentFileOwner(owner) && useSession.getState().conn === 'online'

/** What the signed-in account has in a chat. */
export const filesTo = (chat: string, files: readonly OutboxFile[] = allFiles()): OutboxFile[] =>
  files.filter(({ owner, to }) => isCurrentFileOwner(owner) && sameBareJid(to, chat))

/** What the signed-in account would lose with the device, whichever tab it waits in. */
export async function unsentFileCount(): Promise<number> {
  const here = allFiles().filter(({ owner }) => isCurrentFileOwner(owner))
  const kept = await answerWithin(COUNT_MS, () => keptMessages(currentOwner()), [])
  return new Set([...here.map(({ messageId }) => messageId), ...kept]).size
}

/** A silent database keeps nobody from signing out. */
const COUNT_MS = 1000

/** Reading a larger one twice at once can take a phone's memory. It lies on the disk once it has to wait. */
const LARGE_BYTES = 32 * 1024 * 1024
const isLarge = ({ file }: Pick<WaitingFile, 'file'>) => file.size > LARGE_BYTES

/**
 * The service takes 10 GB a day from one person, and counts each try with its whole size. A film of 250 MB gets eight
 * tries that follow each other closely, and then one in two hours.
 */
const SPENT_FREELY_BYTES = 2 * 1024 ** 3
const SPARING_BYTES_PER_MS = 35

function pauseMs({ file }: WaitingFile, attempts: number, spent: number): number {
  const pause = retryDelayMs(attempts, Math.random())
  return isLarge({ file }) && spent >= SPENT_FREELY_BYTES ? Math.max(pause, file.size / SPARING_BYTES_PER_MS) : pause
}

/** In place of what was there under that id. */
function put(waiting: WaitingFile, error = ''): void {
  const fresh = { attempts: 0, spent: 0, nextAt: 0, offered: undefined, lent: false, overtaken: false }
  const file = { ...waiting, ...fresh, error }
  if (findFile(waiting.messageId)) change(waiting.messageId, file)
  else useFileOutbox.setState({ files: [...allFiles(), file] })
}

/**
 * A file that lies on the disk already, where another tab may be about to forget it. `error`: why it waits. One that this
 * tab leaves to the user may have been sent from the other one.
 */
export function enqueueFileOutbox({ held, ...waiting }: WaitingFile, error: string): void {
  const known = findFile(waiting.messageId)
  if (isCurrentFileOwner(waiting.owner) && (!known || (known.held && !held))) put({ ...waiting, held }, error)
}

/** Leaves a file to the user: it goes with what he sends next in that chat. `error`: why it didn't go. */
export function holdFile(waiting: WaitingFile, error = ''): void {
  const held = { ...waiting, held: true }
  put(held, error)
  if (!isLarge(held)) keepFile(held)
}

let lastTurn = 0
/** Higher than any before, also where the clock was set back. */
const nextTurn = () => (lastTurn = Math.max(Date.now(), lastTurn + 1, ...allFiles().map(({ turn = 0 }) => turn + 1)))

const pickedHere = perAccount(() => new Set<string>())
export const isPickedHere = (messageId: string): boolean => pickedHere().has(messageId)

/** A phone may end the program while somebody looks for the next photo. */
export function keepPicked(waiting: WaitingFile): void {
  pickedHere().add(waiting.messageId)
  if (!isLarge(waiting)) keepFile({ ...waiting, held: true, pickedAt: Date.now(), turn: nextTurn() })
}

/** Asks the user whether a file shall go directly to the other device: one at a time in each chat. */
export function offerDirectly({ messageId, to }: WaitingFile, reason = ''): void {
  for (const file of filesTo(to)) if (file.offered !== undefined) withdrawOffer(file)
  change(messageId, { offered: reason })
}

/** The user doesn't want that. What only could go so is gone with it. */
export function withdrawOffer({ messageId, offered, error }: OutboxFile): void {
  if (offered && !error) dropFileOf(messageId)
  else change(messageId, { offered: undefined })
}

/** The other device is asked. To be told whether the file arrived: otherwise it is as it was before. */
export function lendFile(messageId: string): (arrived: boolean) => void {
  change(messageId, { lent: true, offered: undefined })
  return (arrived) => {
    if (arrived) dropFileOf(messageId)
    else change(messageId, { lent: false })
    planNext(currentOwner())
  }
}

/** A room takes nothing from who isn't in it. */
const mayEnter = ({ to }: WaitingFile) => !isRoomJid(to) || (isMucSendReady(to) && !awaitsReview(to))

/** It arrived although its sending failed, or the program ended before that was noted. */
export function hasFileLeft({ messageId, to }: Pick<WaitingFile, 'messageId' | 'to'>): boolean {
  const message = findOwnMessage(messageId, to)
  return message !== undefined && message.receipt !== 'sending' && message.receipt !== 'failed'
}

function noteSent(file: OutboxFile): void {
  drop(file.messageId)
  forgetFile(file)
}

/** So long a file that is uploaded, and could leave, waits for one that was sent before it. */
const TURN_MS = 10_000

/**
 * What was sent to that chat before leaves first. If its last try failed it gets another one, now that the line holds. A
 * film may take an hour, and holds nothing else up.
 */
async function awaitTurn({ messageId, owner, to }: OutboxFile): Promise<void> {
  const inChat = filesTo(to)
  const index = inChat.findIndex((file) => file.messageId === messageId)
  for (const earlier of inChat.slice(0, index)) {
    if (isLarge(earlier) || earlier.held || earlier.overtaken) continue
    const letGo = async () => {
      await tries.get(earlier.messageId)
      const file = findFile(earlier.messageId)
      if (file && !file.held && !file.lent && isOnline(owner)) await sendFile(file)
    }
    await answerWithin(TURN_MS, letGo, undefined)
    change(earlier.messageId, { overtaken: true })
  }
}

/** Told after each try, whether the file has left or not. */
export const fileTried = signal<[file: Pick<WaitingFile, 'messageId' | 'to'>]>()

/** One try, or the one that is under way. Answers as `tryToSend` does. */
function sendFile(file: OutboxFile): Promise<string> {
  const { messageId } = file
  const trying =
    tries.get(messageId) ??
    tryToSend(file).finally(() => {
      tries.delete(messageId)
      if (isCurrentFileOwner(file.owner)) fileTried.tell(file)
    })
  tries.set(messageId, trying)
  return trying
}

/** Answers why the file has to wait: with nothing when it left, never can, or isn't wanted any more. */
async function tryToSend(file: OutboxFile): Promise<string> {
  const { messageId, owner } = file
  const isWanted = () => isCurrentFileOwner(owner) && findFile(messageId)?.lent === false
  if (hasFileLeft(file)) {
    noteSent(file)
    return ''
  }
  const skipAdd = hasBubble(file)
  if (skipAdd) noteGoes(file)
  const awaitKeys = () => {
    if (encryption.canEncrypt() || encryption.areKeysUnsaved()) return
    throw new Error(isOnline(owner) ? 'Шифрование ещё не открылось' : 'Not connected')
  }
  const enter = () => {
    if (!mayEnter(file)) throw new Error(awaitsReview(file.to) ? 'Вы ещё решаете, кто это прочтёт' : 'Входим в группу')
  }
  try {
    awaitKeys()
    enter()
    await tryFile(file, { skipAdd, isWanted, awaitTurn: () => awaitTurn(file), beforeMessage: enter })
    log.info('upload', 'outbox sent', { messageId })
    if (skipAdd) noteLeft(file)
    noteSent(file)
    return ''
  } catch (error) {
    return isWanted() ? noteFailure(file, error) : ''
  }
}

function noteFailure(file: OutboxFile, error: unknown): string {
  const { messageId } = file
  const message = userErrorText(error)
  if (isPermanentUploadError(error) || error instanceof DeliveryRefused) {
    log.warn('upload', 'outbox permanent, not retrying', { messageId, error })
    const tooLarge = isPermanentUploadError(error) && error.tooLarge && !isRoomJid(file.to)
    change(messageId, { held: true, error: message })
    if (tooLarge) offerDirectly(file, message)
    if (isStored(messageId)) keepFile({ ...file, held: true })
    if (hasBubble(file)) noteFails(file, message)
    showToast(tooLarge ? 'Файл больше лимита сервера – можно отправить напрямую (P2P)' : message)
    return ''
  }
  const attempts = file.attempts + 1
  const spent = file.spent + (error instanceof ServiceAway ? 0 : file.file.size)
  change(messageId, { attempts, spent, nextAt: steadyNow() + pauseMs(file, attempts, spent) })
  noteWaiting(file, message)
  if (attempts === 1) void tellWaiting(message)
  log.warn('upload', 'outbox retry later', { messageId, attempts, error })
  return message
}

function noteWaiting(file: OutboxFile, why: string): void {
  change(file.messageId, { error: why })
  if (!isStored(file.messageId)) keepFile(file)
  if (hasBubble(file)) noteWaits(file, why)
}

/** Says that a file goes by itself, and what the user must not do until then. */
async function tellWaiting(why: string): Promise<void> {
  const kept = await areFilesKept()
  showToast(
    kept
      ? `Файл сохранён, отправим сами: ${why}`
      : `На диске нет места. Отправим файл сами, если не закрывать программу: ${why}`,
  )
}

/** Sends files one after another, beside what is on its way already. */
export async function sendFiles(files: readonly WaitingFile[]): Promise<void> {
  const owner = currentOwner()
  const own = files
    .filter((file) => isCurrentFileOwner(file.owner) && !inHand.has(file.messageId))
    .map((file) => ({ ...file, held: undefined, pickedAt: undefined, turn: nextTurn() }))
  log.info('upload', 'files taken', { ids: own.map(({ messageId }) => messageId) })
  const letPageGo = own.some(isLarge) ? holdPage() : undefined
  for (const file of own) {
    put(file)
    inHand.add(file.messageId)
    if (!isLarge(file) || isStored(file.messageId)) keepFile(file)
    else noteFileGoes(file)
  }
  let why = ''
  for (const { messageId } of own) {
    const file = findFile(messageId)
    if (file && why) noteWaiting(file, why)
    else if (file && isCurrentFileOwner(owner)) why = await sendFile(file)
    inHand.delete(messageId)
    if (!isStored(messageId)) noteFileSafe({ owner, messageId }) // it has left, or the user knows
  }
  letPageGo?.()
  planNext(owner)
}

/** Sends the signed-in account's files, each once, as far as the connection allows now. */
export async function flushFileOutbox(): Promise<void> {
  const owner = currentOwner()
  if (!owner || !allFiles().some((file) => file.owner === owner && !file.held)) return
  if (!encryption.canEncrypt()) {
    heldBack = true
    return
  }
  // A film may take an hour, and holds nothing else up.
  await Promise.all([sendWaiting(owner, false), sendWaiting(owner, true)])
}

const isWaiting = (owner: string) => (file: OutboxFile) =>
  file.owner === owner && !file.held && !file.lent && !inHand.has(file.messageId) && mayEnter(file)

/** Only a large one that must be uploaded again minds its pause while others go. */
const isDue = (file: OutboxFile) => !isLarge(file) || Boolean(linkOf(file.messageId)) || file.nextAt <= steadyNow()

async function sendWaiting(owner: string, large: boolean): Promise<void> {
  const pass = `${owner} ${large}`
  if (flushing.has(pass)) return
  flushing.add(pass)
  const tried = new Set<string>()
  // Looked up anew each time: a file that is queued meanwhile goes in the same pass.
  const next = () =>
    allFiles()
      .filter(isWaiting(owner))
      .find((file) => isLarge(file) === large && isDue(file) && !tried.has(file.messageId))
  try {
    for (let file = next(); file && isOnline(owner); file = next()) {
      const { messageId } = file
      tried.add(messageId)
      inHand.add(messageId)
      await sendFile(file).finally(() => inHand.delete(messageId))
    }
  } finally {
    flushing.delete(pass)
  }
  planNext(owner)
}

/** The file service can be away while the chat's own connection holds: then no new connection comes to start a pass. */
function planNext(owner: string): void {
  clearTimeout(retryTimer)
  const waiting = allFiles().filter(isWaiting(owner))
  if (waiting.length === 0 || !isOnline(owner)) return
  heldBack ||= !encryption.canEncrypt()
  const pause = Math.min(...waiting.map(({ nextAt }) => nextAt)) - steadyNow()
  retryTimer = setTimeout(() => void flushFileOutbox(), Math.max(pause, retryDelayMs(1, Math.random())))
}

/** Encryption opens only after the connection, when the first pass is over. */
export function flushWhenEncryptionOpens(): void {
  if (!heldBack || !encryption.canEncrypt()) return
  heldBack = false
  void flushFileOutbox()
}

/** Another tab has sent it, or taken it out. */
export function dropSentElsewhere(messageId: string): void {
  const file = findFile(messageId)
  drop(messageId)
  if (file && hasBubble(file)) noteLeft(file)
}

/**
 * The user doesn't want it to go any more; true when nobody else can have it. Once it is uploaded its message may have
 * arrived, though nobody confirmed it.
 */
export function dropFileOf(messageId: string): boolean {
  const isOnlyHere = findFile(messageId) !== undefined && !linkOf(messageId) && !mayHaveLeft(messageId)
  forgetFile({ owner: currentOwner(), messageId })
  drop(messageId)
  return isOnlyHere
}

/** He takes it out in the very moment in which it leaves, perhaps: then nobody is to keep it. */
export function takeBackFile({ messageId, to }: Pick<WaitingFile, 'messageId' | 'to'>): void {
  if (!dropFileOf(messageId)) activeTextOutbox()?.retract(to, [messageId], timeOfNew(to))
}

export function dropFilesTo(peer: string): void {
  for (const { messageId } of filesTo(peer)) dropFileOf(messageId)
}

/** What the server refused can go in another form, as long as it has none of it. */
export function sendRefusedAs(messageId: string, asPicked: boolean): void {
  if (!linkOf(messageId)) change(messageId, { asPicked, mediaKind: asPicked ? 'file' : undefined })
}

/** The user signs out: his files leave the device with him. */
export async function forgetOwnFiles(): Promise<void> {
  const owner = currentOwner()
  useFileOutbox.setState({ files: allFiles().filter((file) => file.owner !== owner) })
  await forgetFilesOf(owner)
}
