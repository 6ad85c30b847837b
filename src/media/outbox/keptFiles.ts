import type { IDBPDatabase } from 'idb'
import { decryptBytes, decryptSecret, encryptBytes, encryptSecret, type SealedBytes } from '@/core/account/secretSeal'
import { keptDatabase } from '@/core/keptDatabase'
import { log } from '@/core/log/logger'
import { holdPage } from '@/core/pageHolds'
import type { MediaKind } from '@/core/session/chatMessage'
import { taskQueue } from '@/core/taskQueue'
import { writeItem } from '@/core/storedItem'
import { withTimeout } from '@/core/withTimeout'
import { forgetGoingFiles, noteFileGoes, noteFileSafe } from '@/media/outbox/lostFiles'
import type { ReplyTarget } from '@/xmpp/outbox/outboxItems'
import { encryption } from '@/xmpp/ports'

/*
 * What waits to be sent lies encrypted on this device, under the id of its message, until it has left: nobody can say
 * or film the same again.
 */

export interface WaitingFile {
  /** The account that sends it. */
  owner: string
  /** A contact or a room. */
  to: string
  file: Blob
  name: string
  mime: string
  /** Without one, the file's own. */
  mediaKind?: MediaKind
  /** «Без сжатия»: nothing in it is changed. */
  asPicked?: boolean
  /** A voice message. */
  spoken?: boolean
  /** The message that it answers. */
  replyTo?: ReplyTarget
  /** The same for every try: a message that arrived unconfirmed isn't shown twice. */
  messageId: string
  /** It goes when the user says so, and not by itself. */
  held?: boolean
  /** It was only picked, at that time by `Date.now()`: nobody has sent it yet. */
  pickedAt?: number
  /** Higher than that of each file that was picked or sent before it and waits. Earlier versions noted none. */
  turn?: number
}

/** Not a folder, nor a file that was deleted or changed since it was picked. */
export const isReadable = (file: Blob): Promise<boolean> =>
  file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => true,
      () => false,
    )

interface StoredFile {
  about: SealedBytes
  bytes: SealedBytes
}

const openDatabase = keptDatabase('tremzorchat-files', (database) => database.createObjectStore('files'))

/** A browser's database may never answer, and the others wait behind it. */
const PATIENCE_MS = 30_000

const inDatabase = <T>(ask: (database: IDBPDatabase) => Promise<T>): Promise<T> =>
  withTimeout(openDatabase().then(ask), PATIENCE_MS, 'file storage silent')

type FileId = Pick<WaitingFile, 'owner' | 'messageId'>
const keyOf = ({ owner, messageId }: FileId) => [owner, messageId]
const allOf = (owner: string) => IDBKeyRange.bound([owner], [owner, []])

/** One after the other: what has left is never stored after it was forgotten. */
const inTurn = taskQueue()
/** What would be gone with the page, by message. */
const unkept = new Map<string, { waiting: WaitingFile; letGo: () => void }>()

/**
 * By message: the link under which the server has a file. Every further try sends the same one: its message may have
 * arrived, and the reader would take another link for another file.
 */
const links = new Map<string, string>()

/** Messages whose file lies on the disk, or is on its way there. */
const stored = new Set<string>()

/** Kept by an earlier version, which noted no link: their messages may have left all the same. */
const unnoted = new Set<string>()

export const linkOf = (messageId: string): string | undefined => links.get(messageId)
/** Whether it will be there after a restart, as far as the disk allows. */
export const isStored = (messageId: string): boolean => stored.has(messageId)
export const mayHaveLeft = (messageId: string): boolean => unnoted.has(messageId) && !links.has(messageId)

/** As it lies on the disk: empty for what was never uploaded, and missing where nobody knows. */
const notedLink = (messageId: string) => links.get(messageId) ?? (unnoted.has(messageId) ? undefined : '')

function noteKept(messageId: string): void {
  unkept.get(messageId)?.letGo()
  unkept.delete(messageId)
}

/** In place of what lay there before. A disk that refuses is told of by whoever needs it: `areFilesKept`. */
export function keepFile(waiting: WaitingFile): void {
  noteKept(waiting.messageId)
  stored.add(waiting.messageId)
  unkept.set(waiting.messageId, { waiting, letGo: holdPage() })
  const isNewest = () => unkept.get(waiting.messageId)?.waiting === waiting
  void inTurn(async () => {
    if (!isNewest()) return
    const { file, ...about } = waiting
    try {
      const stored: StoredFile = {
        about: await encryptSecret(JSON.stringify({ ...about, link: notedLink(waiting.messageId) })),
        bytes: await encryptBytes(new Uint8Array(await file.arrayBuffer())),
      }
      await inDatabase((database) => database.put('files', stored, keyOf(waiting)))
      noteFileSafe(waiting)
      if (isNewest()) noteKept(waiting.messageId)
      if (!waiting.held && !encryption.canEncrypt()) writeItem(LEFT_KEY, waiting.messageId)
    } catch (error) {
      log.warn('upload', 'a waiting file is in memory only', error)
      const isThere = await isReadable(file)
      if (!isNewest()) return
      if (isThere) noteFileGoes(waiting)
      else noteKept(waiting.messageId) // nothing is left that the page could lose
    }
  })
}

/**
 * The message must wait for it: after a crash, the file would otherwise go once more under another link. A film that
 * isn't on the disk doesn't go once more, and writing it there would hold up the page.
 */
export function noteUploaded(waiting: WaitingFile, link: string): Promise<void> {
  links.set(waiting.messageId, link)
  if (!stored.has(waiting.messageId)) return Promise.resolve()
  keepFile(waiting)
  return inTurn(() => Promise.resolve())
}

/** Whether everything that waits will be there after a restart. */
export const areFilesKept = (): Promise<boolean> => inTurn(() => Promise.resolve(unkept.size === 0))

/** Tells the other tabs, which may wait with it too. */
const GONE_KEY = 'tremzorchat-file-gone'
/** Tells the tab that has the keys. */
const LEFT_KEY = 'tremzorchat-file-left'

/** It has left, or the user doesn't want it any more. */
export function forgetFile(id: FileId): void {
  noteKept(id.messageId)
  noteFileSafe(id)
  links.delete(id.messageId)
  unnoted.delete(id.messageId)
  stored.delete(id.messageId)
  void inTurn(async () => {
    try {
      await inDatabase((database) => database.delete('files', keyOf(id)))
      localStorage.setItem(GONE_KEY, id.messageId)
    } catch (error) {
      log.warn('upload', 'a file that left was not forgotten', error)
    }
  })
}

const onNews = (news: string) => (listener: (messageId: string) => void) =>
  window.addEventListener('storage', ({ key, newValue }) => {
    if (key === news && newValue) listener(newValue)
  })

/** Calls back with the message of each file that another tab is done with. */
export const onGoneElsewhere = onNews(GONE_KEY)
/** Calls back with the message of each file that waits on the disk, since the other tab has no keys. */
export const onLeftElsewhere = onNews(LEFT_KEY)

export async function forgetFilesOf(owner: string): Promise<void> {
  forgetGoingFiles(owner)
  for (const [messageId, { waiting }] of unkept) if (waiting.owner === owner) noteKept(messageId)
  await inTurn(() => inDatabase((database) => database.delete('files', allOf(owner))))
}

/** The messages whose files lie on the disk, whichever tab they wait in. */
export const keptMessages = (owner: string): Promise<string[]> =>
  inTurn(async () => {
    const keys = await inDatabase((database) => database.getAllKeys('files', allOf(owner)))
    return (keys as ReturnType<typeof keyOf>[]).map(([, messageId]) => messageId!)
  })

async function openFile({ about, bytes }: StoredFile): Promise<WaitingFile[]> {
  const [fields, content] = await Promise.all([decryptSecret(about), decryptBytes(bytes)])
  if (fields === undefined || !content) return []
  const { link, ...waiting } = JSON.parse(fields) as Omit<WaitingFile, 'file'> & { link?: string }
  stored.add(waiting.messageId)
  if (link) links.set(waiting.messageId, link)
  if (link === undefined) unnoted.add(waiting.messageId)
  return [{ ...waiting, file: new File([content], waiting.name, { type: waiting.mime }) }]
}

/**
 * What waited when the program ended, in the order of sending. Never rejects. One after the other: the hundred photos of a
 * holiday without a line would fill a phone's memory at each start.
 */
export const readKeptFiles = (owner: string): Promise<WaitingFile[]> =>
  inTurn(async () => {
    const files: WaitingFile[] = []
    try {
      for (const key of await inDatabase((database) => database.getAllKeys('files', allOf(owner)))) {
        const found = (await inDatabase((database) => database.get('files', key))) as StoredFile | undefined
        if (found) files.push(...(await openFile(found)))
      }
    } catch (error) {
      log.warn('upload', 'waiting files not read', error)
    }
    return files.toSorted((one, other) => (one.turn ?? 0) - (other.turn ?? 0))
  })

/** One of them, also where the disk has no room. */
export async function findKeptFile(id: FileId): Promise<WaitingFile | undefined> {
  const inMemory = unkept.get(id.messageId)
  if (inMemory) return inMemory.waiting
  return inTurn(async () => {
    try {
      const found = (await inDatabase((database) => database.get('files', keyOf(id)))) as StoredFile | undefined
      return found && (await openFile(found))[0]
    } catch (error) {
      log.warn('upload', 'a waiting file was not read', error)
      return undefined
    }
  })
}
