import type { IDBPDatabase } from 'idb'
import { signal } from '@/core/signal'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { tellOtherTabs } from '@/core/tabChannel'
import {
  notesDatabase,
  type NoteRecords,
  readNoteRecords,
  readStoredSave,
  writeNoteRecords,
} from '@/notes/store/noteRecords'
import { mergeVaults } from '@/notes/store/mergeVaults'
import { purgeTrash } from '@/notes/store/noteChanges'
import { emptyVault, type Note, type NotesVault, serializeVault, validateVault } from '@/notes/store/vaultFormat'
import { VaultWriterLocks, type WriterLease } from '@/notes/store/writerLocks'

/*
 * An account's notes stand twice: under its key in local storage, where a page that is being closed still gets them, and
 * in the notes' database, which holds years of them and survives a crash. A long vault stands whole only there; its text
 * holds what the database doesn't have yet.
 */

/** The vault of whoever isn't signed in. */
export const NO_ACCOUNT = 'local'
/** Longer texts leave no room for the rest of the program. */
const TEXT_LIMIT = 1_000_000

export type WriteStatus = 'ok' | 'busy' | 'error' | 'conflict' | 'quota'
export type StorageStatus = 'ok' | 'missing' | 'invalid' | 'unsupported' | 'unavailable'

export const accountOf = (account: string | null | undefined): string =>
  (account ?? '').split('/', 1)[0]!.trim().toLowerCase() || NO_ACCOUNT

export const vaultKey = (account: string): string => `tremzor.zozazud.v1:${accountOf(account)}`

const isQuotaError = (error: unknown): boolean =>
  /quota/i.test(`${(error as Error | undefined)?.name} ${(error as Error | undefined)?.message}`)

/** What a stored text stands for. */
interface KnownVault {
  text: string | null
  vault: NotesVault
  /** The database was asked, or this window wrote it. */
  opened: boolean
}

/** What an edit began with. */
interface EditBase {
  /** Nothing when it couldn't be read, which differs from any text. */
  text: string | null | undefined
  vault: NotesVault
}

const known = new Map<string, KnownVault>()
const records = new Map<string, NoteRecords & { database: IDBPDatabase }>()
/** Writes into the database that aren't finished, and what it has after each. */
const underWay = new Map<string, Set<NoteRecords>>()
const transactions = new Map<string, Promise<WriteStatus>>()
/** Told when the database refuses what it alone would hold. */
export const lateFailures = new Set<(account: string, status: WriteStatus) => void>()
const pending = new Map<string, { vault: NotesVault; base: EditBase }>()
/** The text that this window last read or wrote, by the tenure of the lock. */
const tokenSnapshots = new WeakMap<object, string | null>()
const written = signal<[key: string, vault: NotesVault]>()
export const vaultWriterLocks = new VaultWriterLocks()

const storedText = (account: string): string | null => localStorage.getItem(vaultKey(account))

/** A text whose notes stand in the database, apart from the newest. */
interface ReadText {
  status: 'ok' | 'invalid' | 'unsupported'
  vault: NotesVault
  inDatabase: boolean
  /** Which save of the database it goes with. */
  save: number
}

function readText(text: string): ReadText {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    return { status: 'invalid', vault: emptyVault(), inDatabase: false, save: 0 }
  }
  const { database, ...rest } = (value ?? {}) as { database?: unknown }
  const inDatabase = Number.isSafeInteger(database)
  return { ...validateVault(inDatabase ? rest : value), inDatabase, save: inDatabase ? (database as number) : 0 }
}

const hasNotes = ({ notes, trash }: NotesVault) => notes.length + trash.length > 0

/** Never fails: says what is there, and an empty vault when that can't be used. */
export function readVaultState(account: string, now = Date.now()): { status: StorageStatus; vault: NotesVault } {
  const key = accountOf(account)
  let text: string | null
  try {
    text = storedText(key)
  } catch {
    return { status: 'unavailable', vault: emptyVault() }
  }
  const seen = known.get(key)
  if (seen?.text === text)
    return { status: text === null && !hasNotes(seen.vault) ? 'missing' : 'ok', vault: purgeTrash(seen.vault, now) }
  if (text === null) return { status: 'missing', vault: emptyVault() }
  const { status, vault, inDatabase } = readText(text)
  if (status !== 'ok') return { status, vault }
  if (inDatabase) return { status: 'unavailable', vault: emptyVault() }
  known.set(key, { text, vault, opened: false })
  return { status, vault: purgeTrash(vault, now) }
}

export const readVault = (account: string, now?: number): NotesVault => readVaultState(account, now).vault

/** With the changes that aren't written yet. */
export function readCurrentVault(account: string, now?: number): NotesVault {
  const waiting = pending.get(accountOf(account))
  return waiting ? purgeTrash(waiting.vault, now) : readVault(account, now)
}

export const hasPendingVault = (account: string): boolean => pending.has(accountOf(account))
export const pendingVault = (account: string): NotesVault | undefined => pending.get(accountOf(account))?.vault
export const editBase = (account: string): EditBase | undefined => pending.get(accountOf(account))?.base
export const pendingAccounts = (): string[] => [...pending.keys()]
/** A change isn't where it survives a crash yet. Without the database the text has to do. */
export const isBeingSaved = (account: string): boolean =>
  vaultWriterLocks.isPinned(vaultKey(account)) || isAheadOfDatabase(accountOf(account))
/** Something of any account waits for its write, or is on its way to a database that alone has room for it. */
export const isAnythingUnsaved = (): boolean => vaultWriterLocks.hasPins
export const ownsVaultWriter = (account: string): boolean => vaultWriterLocks.owns(vaultKey(account))

/** Accounts whose user knows already. */
const toldOfLoss = new Set<string>()

/** Browsers whose disk is full clear databases and leave local storage. What is left looks like all there ever was. */
function tellOfLoss(account: string): void {
  log.error('notes', 'the notes database was emptied')
  if (toldOfLoss.has(account) || typeof document === 'undefined') return
  toldOfLoss.add(account)
  showToast('Браузер стёр часть заметок. Верните их из резервной копии, прежде чем делать новую.', { sticky: true })
}

/**
 * Reads the database too, and remembers what the stored text stands for: from then on every reading answers at once.
 * Without the database the text alone counts.
 */
export async function openVault(account: string): Promise<void> {
  const key = accountOf(account)
  // A text that changes meanwhile may leave out what the database got since.
  for (let tries = 0; tries < 5; tries++) {
    const before = storedText(key)
    const savesBefore = saves.get(key)
    let stored: Awaited<ReturnType<typeof readNoteRecords>>
    let database: IDBPDatabase
    try {
      stored = await readNoteRecords(key)
      database = await notesDatabase()
    } catch (error) {
      log.warn('notes', 'the notes database does not open', error)
      records.delete(key)
      return
    }
    if (storedText(key) !== before || saves.get(key) !== savesBefore) continue
    const text = before === null ? undefined : readText(before)
    if (text && text.status !== 'ok') return
    if (text && text.save > 1 && stored.save === 0) tellOfLoss(key)
    const { vault, ...rest } = stored
    records.set(key, { ...rest, database })
    known.set(key, { text: before, vault: purgeTrash(text ? mergeVaults(vault, text.vault) : vault), opened: true })
    return
  }
}

/** The same, unless this window did since the text was written. */
export async function openVaultOnce(account: string): Promise<void> {
  const key = accountOf(account)
  const seen = known.get(key)
  if (!seen?.opened || seen.text !== storedText(key)) await openVault(key)
}

/** Whether another window has stored something since this one looked. */
async function isOutdated(account: string): Promise<boolean> {
  const seen = known.get(account)
  const ours = records.get(account)
  if (!seen?.opened || !ours || seen.text !== storedText(account)) return true
  await transactions.get(account)
  return (await readStoredSave(account).catch(() => ours.save)) !== records.get(account)?.save
}

export async function acquireVaultWriter(account: string): Promise<WriterLease> {
  const key = accountOf(account)
  const lock = vaultKey(key)
  const lease = await vaultWriterLocks.acquire(lock)
  if (lease.status !== 'ready') return lease
  const token = vaultWriterLocks.token(lock)!
  try {
    if (!tokenSnapshots.has(token)) {
      if (await isOutdated(key)) await openVault(key)
      // Another holder may have written in the meantime.
      if (!tokenSnapshots.has(token)) {
        tokenSnapshots.set(token, storedText(key))
        void bringDatabaseUpToDate(key)
      }
    }
  } catch {
    lease.release()
    return { status: 'unavailable' }
  }
  if (pending.has(key)) vaultWriterLocks.pin(lock, true)
  return lease
}

/** A page that closed may have left its last changes in the text alone, which a killed browser forgets. */
async function bringDatabaseUpToDate(account: string): Promise<WriteStatus> {
  const seen = known.get(account)
  const stored = records.get(account)
  if (!stored || seen?.text !== storedText(account)) return 'ok'
  const { notes, trash } = seen.vault
  const lacks = (note: Note) => stored.byId.get(note.id) !== note
  return isAheadOfDatabase(account) || [...notes, ...trash].some(lacks) ? saveRecords(account, seen.vault) : 'ok'
}

/** Makes a vault wait for its write. */
export function keepPending(account: string, vault: NotesVault, base?: EditBase): void {
  const key = accountOf(account)
  pending.set(key, { vault, base: base ?? pending.get(key)?.base ?? currentBase(key) })
  vaultWriterLocks.pin(vaultKey(key), true)
}

function currentBase(account: string): EditBase {
  try {
    return { text: storedText(account), vault: readVault(account) }
  } catch {
    return { text: undefined, vault: emptyVault() }
  }
}

/** Takes what was just read for what this window knows, so that a merged vault can be written over it. */
export function adoptStoredText(account: string): EditBase {
  const base = currentBase(accountOf(account))
  const token = vaultWriterLocks.token(vaultKey(account))
  if (token && base.text !== undefined) tokenSnapshots.set(token, base.text)
  return base
}

/** The least that a vault's text can have: writing years of notes only to count them would take too long. */
function leastSize({ notes, trash }: NotesVault): number {
  const names = '{"id":"","title":"","body":"","updated":0},'.length
  let size = 0
  for (const list of [notes, trash])
    for (const { id, title, body } of list) size += names + id.length + title.length + body.length
  return size
}

/** The texts that may stand for a vault, the best one first. */
function* textsFor(account: string, vault: NotesVault): Generator<string> {
  const stored = records.get(account)
  if (!stored || leastSize(vault) <= TEXT_LIMIT) {
    const whole = serializeVault(vault)
    if (!stored || whole.length <= TEXT_LIMIT) yield whole
  }
  if (!stored) return
  const isNew = (note: Note) => stored.byId.get(note.id) !== note
  yield serializeVault({ v: 1, notes: vault.notes.filter(isNew), trash: vault.trash.filter(isNew) }, nextSave(account))
}

const saves = new Map<string, number>()
const nextSave = (account: string): number => Math.max(saves.get(account) ?? 0, records.get(account)?.save ?? 0) + 1
/** The database still writes what this window saved last, or refused it. */
const isAheadOfDatabase = (account: string): boolean =>
  (saves.get(account) ?? 0) > (records.get(account)?.save ?? Infinity)

interface StoredText {
  text: string | null
  /** There was no room for a text: until the database has the vault, nobody has. */
  onlyInDatabase?: boolean
}

function storeText(account: string, vault: NotesVault, former: string | null): StoredText {
  let full: unknown
  for (const text of textsFor(account, vault)) {
    if (text === former) return { text }
    try {
      localStorage.setItem(vaultKey(account), text)
      if (storedText(account) !== text) throw new Error('the stored notes read differently')
      return { text }
    } catch (error) {
      if (!isQuotaError(error)) throw error
      full = error
    }
  }
  if (!records.has(account)) throw full
  return { text: former, onlyInDatabase: true }
}

function isUsable(account: string, text: string): boolean {
  if (known.get(account)?.text === text) return true
  const { status, inDatabase } = readText(text)
  return status === 'ok' && (!inDatabase || records.has(account))
}

/**
 * Stores a vault, unless something changed behind this window's back. Nothing here waits, since a closing page doesn't
 * either: `vaultOnDisk` tells when the database has it too.
 */
export function writeVault(account: string, vault: NotesVault): WriteStatus {
  const key = accountOf(account)
  const lock = vaultKey(key)
  const token = vaultWriterLocks.token(lock)
  if (!token || !tokenSnapshots.has(token)) return 'busy'
  if (validateVault(vault).status !== 'ok') return 'error'
  const waiting = pending.get(key)
  const seen = known.get(key)
  let stored: StoredText
  try {
    const former = storedText(key)
    if (former !== null && !isUsable(key, former)) return 'error'
    const foreign = former !== tokenSnapshots.get(token) || (waiting?.vault === vault && former !== waiting.base.text)
    if (foreign && former !== serializeVault(vault)) return 'conflict'
    stored = seen?.vault === vault && seen.text === former ? { text: former } : storeText(key, vault, former)
  } catch (error) {
    return isQuotaError(error) ? 'quota' : 'error'
  }
  tokenSnapshots.set(token, stored.text)
  known.set(key, { text: stored.text, vault, opened: true })
  pending.delete(key)
  const onDisk = saveRecords(key, vault)
  vaultWriterLocks.pin(lock, Boolean(stored.onlyInDatabase))
  if (stored.onlyInDatabase)
    void onDisk.then((status) => {
      // The text stands for what it did before.
      if (status !== 'ok' && seen && known.get(key)?.vault === vault) known.set(key, seen)
      if (!pending.has(key)) vaultWriterLocks.pin(lock, false)
      tellOtherTabs('notes-written', key) // local storage has nothing new that would tell them
    })
  written.tell(key, vault)
  return 'ok'
}

/** Settles once the database has the last vault that was written. */
export const vaultOnDisk = (account: string): Promise<WriteStatus> =>
  transactions.get(accountOf(account)) ?? Promise.resolve('ok')

export async function vaultsOnDisk(): Promise<void> {
  await Promise.all(transactions.values())
}

function saveRecords(account: string, vault: NotesVault): Promise<WriteStatus> {
  const stored = records.get(account)
  if (!stored) return Promise.resolve('ok')
  const save = nextSave(account)
  saves.set(account, save)
  const others = underWay.get(account) ?? new Set()
  underWay.set(account, others)
  let expected: NoteRecords | undefined
  const onStart = (now: NoteRecords) => others.add((expected = now))
  const written = writeNoteRecords(stored.database, account, vault, [stored, ...others], save, onStart)
    .then((after): WriteStatus => {
      const current = records.get(account)
      if (current && current.save < after.save) records.set(account, { ...after, database: current.database })
      return 'ok'
    })
    .catch((error: unknown) => refused(account, vault, save, error))
    .finally(() => expected && others.delete(expected))
  transactions.set(account, written)
  return written
}

/** What the database refused is tried again by the next edit, or by whoever asks to write. */
async function refused(account: string, vault: NotesVault, save: number, error: unknown): Promise<WriteStatus> {
  log.warn('notes', 'the notes database refused a write', error)
  const isNewest = saves.get(account) === save
  // A text that holds it all is lost in a crash only: nobody needs to stay on the page for it.
  const isInText = known.get(account)?.text === serializeVault(vault)
  if (isNewest && !isInText && !pending.has(account)) keepPending(account, vault)
  // A handle that the browser closed never writes again.
  if ((error as Error).name === 'InvalidStateError') {
    await openVault(account).catch(() => {})
    if (isInText) return ownsVaultWriter(account) ? bringDatabaseUpToDate(account) : 'ok'
  }
  if (!isNewest) return 'ok'
  const status = isQuotaError(error) ? 'quota' : 'error'
  for (const tell of lateFailures) tell(account, status)
  return isInText ? 'ok' : status
}

/** Calls back with each vault that this window writes. */
export function subscribeVault(account: string, listener: (vault: NotesVault) => void): () => void {
  const key = accountOf(account)
  return written.subscribe((changed, vault) => changed === key && listener(vault))
}
