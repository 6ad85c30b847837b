import type { IDBPDatabase } from 'idb'
import { keptDatabase } from '@/core/keptDatabase'
import { sameItems } from '@/core/sameItems'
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
export const notesDatabase = (): Promise<IDBPDatabase> =>
  withTimeout(openDatabase(), PATIENCE_MS, 'the notes database takes too long')

/** For the first answer of a reading; what follows may take its time. */
const soon = <T>(answer: Promise<T>): Promise<T> =>
  withTimeout(answer, PATIENCE_MS, 'the notes database does not answer')

const everyRecordOf = (account: string) => IDBKeyRange.bound([account], [account, []])
const orderKey = (account: string) => [account, 'order']
const saveKey = (account: string) => [account, 'save']

export async function readStoredSave(account: string): Promise<number> {
  const save = (await soon((await notesDatabase()).get(STATE, saveKey(account)))) as number | undefined
  return save ?? 0
}

/** Records that aren't sound stay where they are, unread. */
export async function readNoteRecords(account: string): Promise<NoteRecords & { vault: NotesVault }> {
  const transaction = (await notesDatabase()).transaction([RECORDS, STATE])
  const state = transaction.objectStore(STATE)
  const [save = 0, order = [], found] = (await Promise.all([
    soon(state.get(saveKey(account))),
    state.get(orderKey(account)),
    transaction.objectStore(RECORDS).getAll(everyRecordOf(account)),
    transaction.done,
  ])) as [number | undefined, readonly string[] | undefined, unknown[], void]

  const live = new Map<string, Note>()
  const trash: TrashedNote[] = []
  for (const entry of found)
    if (isStoredNote(entry)) live.set(entry.id, entry)
    else if (isStoredTrash(entry)) trash.push(entry)
  const byId = new Map<string, Entry>([...live, ...trash.map((entry) => [entry.id, entry] as const)])
  const notes: Note[] = []
  for (const id of [...order, ...live.keys()]) {
    const note = live.get(id)
    if (note && live.delete(id)) notes.push(note)
  }
  trash.sort((a, b) => b.deletedAt - a.deletedAt)
  return { vault: { v: 1, notes, trash }, byId, order, save }
}

/**
 * Brings the database to a vault and answers what is there then. It may stand at any of `befores`, while earlier
 * transactions run. This one begins at once.
 */
export async function writeNoteRecords(
  database: IDBPDatabase,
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
  const putAll = async () => {
    let next = 0
    do {
      const puts = changed.slice(next, (next += PORTION)).map((entry) => records.put(entry, [account, entry.id]))
      if (next >= changed.length) transaction.commit() // else it ends with a page that closes
      await Promise.all(puts)
    } while (next < changed.length)
  }
  const order = notes.map(({ id }) => id)
  const gone = new Set(befores.flatMap((before) => [...before.byId.keys()].filter((id) => !byId.has(id))))
  const requests: Promise<unknown>[] = [...gone].map((id) => records.delete([account, id]))
  if (befores.some((before) => !sameItems(order, before.order))) requests.push(state.put(order, orderKey(account)))
  requests.push(state.put(save, saveKey(account)), putAll())
  const expected = { byId, order, save }
  onStart(expected)
  await Promise.all([...requests, transaction.done])
  return expected
}
