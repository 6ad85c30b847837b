import { keptDatabase } from '@/core/keptDatabase'
import { withTimeout } from '@/core/withTimeout'
import { isStoredNote, isStoredTrash, type Note, type NotesVault, type TrashedNote } from '@/notes/store/vaultFormat'

/* The notes' own database: local storage is too small for years of notes, and writes late. */

const DATABASE = 'tremzor-notes'
const RECORDS = 'records'
const STATE = 'state'
/** Another tab may hold the database for as long as it likes. Whoever waits longer works with local storage alone. */
const PATIENCE_MS = 3000
/** Records handed over at once. Thousands of them, as after an import, would hold up the page. */
const PORTION = 500

type Entry = Note | TrashedNote

/** What the database has of an account. */
export interface NoteRecords {
  byId: ReadonlyMap<string, Entry>
  /** The ids of the live notes. */
  order: readonly string[]
  /** Counts the saves: tells whether another window has written since. */
  save: number
}

const openDatabase = keptDatabase(DATABASE, (database) => {
  database.createObjectStore(RECORDS)
  database.createObjectStore(STATE)
})

/** The open database; the first use waits for it. */
export const notesDatabase = (): Promise<IDBDatabase> =>
  withTimeout(openDatabase(), PATIENCE_MS, 'the notes database takes too long')

/** Resolves once the transaction is on the disk. */
function finished(transaction: IDBTransaction): Promise<void> {
  return new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    // Follows every error of a request, and knows the reason only then.
    transaction.onabort = () => reject(transaction.error ?? new Error('notes not stored'))
  })
}

/** The same for a reading, which may take its time once the first answer has come. */
async function finishedReading(transaction: IDBTransaction, first: IDBRequest): Promise<void> {
  const end = finished(transaction)
  const answer = new Promise((resolve) => (first.onsuccess = resolve))
  await withTimeout(Promise.race([answer, end]), PATIENCE_MS, 'the notes database does not answer')
  await end
}

const everyRecordOf = (account: string) => IDBKeyRange.bound([account], [account, []])
const orderKey = (account: string) => [account, 'order']
const saveKey = (account: string) => [account, 'save']

export async function readStoredSave(account: string): Promise<number> {
  const transaction = (await notesDatabase()).transaction(STATE, 'readonly')
  const save = transaction.objectStore(STATE).get(saveKey(account)) as IDBRequest<number | undefined>
  await finishedReading(transaction, save)
  return save.result ?? 0
}

/** Records that aren't sound stay where they are, unread. */
export async function readNoteRecords(account: string): Promise<NoteRecords & { vault: NotesVault }> {
  const transaction = (await notesDatabase()).transaction([RECORDS, STATE], 'readonly')
  const state = transaction.objectStore(STATE)
  const save = state.get(saveKey(account)) as IDBRequest<number | undefined>
  const order = state.get(orderKey(account)) as IDBRequest<readonly string[] | undefined>
  const found = transaction.objectStore(RECORDS).getAll(everyRecordOf(account)) as IDBRequest<unknown[]>
  await finishedReading(transaction, save)

  const live = new Map<string, Note>()
  const trash: TrashedNote[] = []
  for (const entry of found.result)
    if (isStoredNote(entry)) live.set(entry.id, entry)
    else if (isStoredTrash(entry)) trash.push(entry)
  const byId = new Map<string, Entry>([...live, ...trash.map((entry) => [entry.id, entry] as const)])
  const notes: Note[] = []
  for (const id of [...(order.result ?? []), ...live.keys()]) {
    const note = live.get(id)
    if (note && live.delete(id)) notes.push(note)
  }
  trash.sort((a, b) => b.deletedAt - a.deletedAt)
  return { vault: { v: 1, notes, trash }, byId, order: order.result ?? [], save: save.result ?? 0 }
}

const sameOrder = (a: readonly string[], b: readonly string[]) =>
  a.length === b.length && a.every((id, index) => id === b[index])

/**
 * Brings the database to a vault and answers what is there then. It may stand at any of `befores`, while earlier
 * transactions run. This one begins at once.
 */
export async function writeNoteRecords(
  database: IDBDatabase,
  account: string,
  { notes, trash }: NotesVault,
  befores: readonly NoteRecords[],
  save: number,
  onStart: (expected: NoteRecords) => void,
): Promise<NoteRecords> {
  const transaction = database.transaction([RECORDS, STATE], 'readwrite', { durability: 'strict' })
  const [records, state] = [transaction.objectStore(RECORDS), transaction.objectStore(STATE)]
  const byId = new Map<string, Entry>()
  const changed: Entry[] = []
  for (const entry of [...notes, ...trash]) {
    byId.set(entry.id, entry)
    if (befores.some((before) => before.byId.get(entry.id) !== entry)) changed.push(entry)
  }
  const putFrom = (start: number) => {
    let last: IDBRequest | undefined
    for (const entry of changed.slice(start, start + PORTION)) last = records.put(entry, [account, entry.id])
    // The transaction stays open as long as one request follows the other.
    if (last && start + PORTION < changed.length) last.onsuccess = () => putFrom(start + PORTION)
    else transaction.commit() // else it ends with a page that closes
  }
  for (const before of befores) for (const id of before.byId.keys()) if (!byId.has(id)) records.delete([account, id])
  const order = notes.map(({ id }) => id)
  if (befores.some((before) => !sameOrder(order, before.order))) state.put(order, orderKey(account))
  state.put(save, saveKey(account))
  putFrom(0)
  const expected = { byId, order, save }
  onStart(expected)
  await finished(transaction)
  return expected
}
