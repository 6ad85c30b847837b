import { log } from '@/core/log/logger'
import { changeRecord } from '@/core/recordDatabase'
import { withTimeout } from '@/core/withTimeout'
import {
  isSameQueue,
  loadItems,
  loadOutbox,
  mergeChanges,
  OUTBOX_ITEM_LIMIT,
  type OutboxItem,
  outboxKey,
  readNumber,
  saveOutbox,
  storedItems,
} from '@/xmpp/outbox/outboxItems'

/** Where the second copy lies. */
export interface RecordDatabase {
  /** Replaces a record by what `change` makes of it, at once for all tabs. Answering nothing leaves it as it is. */
  change(key: string, change: (stored: unknown) => unknown): Promise<void>
}

export const browserDatabase = (): RecordDatabase | null =>
  typeof indexedDB === 'undefined' || !indexedDB ? null : { change: changeRecord }

/** What the database holds. */
interface QueueCopy {
  /** Grows with each change; the copy with the higher one is the newer. */
  number: number
  items: OutboxItem[]
  /** Ids of the last texts that left: local storage may still list them. */
  left: string[]
}

/**
 * A database that doesn't answer by then is one that can't be opened. A busy device takes ten seconds right after a
 * start, and whoever gave up then would lose the texts that only the database has.
 */
const PATIENCE_MS = 30_000

function parseCopy(stored: unknown): QueueCopy {
  const { number, items, left } = (stored ?? {}) as QueueCopy
  if (!Number.isFinite(number) || !Array.isArray(items)) return { number: 0, items: [], left: [] }
  return {
    number,
    items: loadItems(items),
    left: Array.isArray(left) ? left.filter((id) => typeof id === 'string') : [],
  }
}

export type QueueCopies = ReturnType<typeof openQueueCopies>

/**
 * The stored queue of an account, twice: local storage answers at once, but forgets its last minute when the browser
 * is killed; the database takes a moment and keeps everything. All tabs of the account share it, and each changes only
 * its own entries.
 */
export function openQueueCopies(account: string, storage: Storage | null, database: RecordDatabase | null) {
  const first = loadOutbox(storage, account)
  let number = readNumber(storage, account)
  let items: readonly OutboxItem[] = first
  /** What each copy got from this tab, or had when it looked: the difference to `items` is what it still has to do. */
  let inStorage: readonly OutboxItem[] = first
  /** All that local storage holds, while its number stays the same. */
  let stored = first
  let inDatabase: readonly OutboxItem[] = []
  let left: string[] = []
  let emptied = false
  let usable = database

  /** A database that failed once isn't waited for again: local storage alone serves. */
  const giveUp = (error: unknown) => {
    usable = null
    log.warn('msg', 'the queue has no second copy', error)
    return undefined
  }

  const changeDatabase = (change: (copy: QueueCopy) => QueueCopy | undefined) =>
    usable
      ? withTimeout(
          usable.change(outboxKey(account), (stored) => change(parseCopy(stored))),
          PATIENCE_MS,
          'no answer',
        )
      : Promise.resolve()

  /** The copy with the higher number counts, and the other one follows. */
  async function readNewest(): Promise<readonly OutboxItem[]> {
    const numberAtStart = number
    await changeDatabase((copy) => {
      left = [...copy.left, ...left]
      inDatabase = copy.items
      number = Math.max(number, copy.number)
      if (copy.number > numberAtStart) return undefined
      // A tab that saves at the very moment at which another one does can bring back what has left.
      inDatabase = loadOutbox(storage, account).filter((item) => !item.wireAttempted || !copy.left.includes(item.id))
      return { number, items: storedItems(inDatabase), left: copy.left }
    })
    return inDatabase
  }
  const newest = database ? readNewest().catch(giveUp) : undefined

  let running: Promise<unknown> = Promise.resolve(newest)
  let next: Promise<unknown> | undefined

  /** One at a time; whatever changes meanwhile goes together into the next. */
  async function write(): Promise<void> {
    await running
    next = undefined
    const [saved, savedNumber, isAnew] = [items, number, emptied]
    emptied = false
    running = changeDatabase((copy) => {
      const merged = mergeChanges(isAnew ? [] : copy.items, inDatabase, saved)
      const queued = new Set(merged.map(({ id }) => id))
      const gone = [...new Set([...copy.left, ...left])].filter((id) => !queued.has(id))
      return {
        number: Math.max(savedNumber, copy.number),
        items: storedItems(merged),
        left: gone.slice(-OUTBOX_ITEM_LIMIT),
      }
    }).then(() => (inDatabase = saved), giveUp)
    await running
  }

  function store(queue: OutboxItem[]): void {
    number = Math.max(number, readNumber(storage, account)) + 1
    if (saveOutbox(storage, account, queue, number)) [inStorage, stored] = [items, queue]
    if (usable) next ??= write()
  }

  return {
    /** What local storage held. */
    first,
    /** What waits after a look at both copies. Never rejects; nothing when there is no database. */
    newest,
    hasLeft: (id: string): boolean => left.includes(id),
    noteLeft(id: string): void {
      left = [...left, id].slice(-OUTBOX_ITEM_LIMIT)
    },
    save(changed: readonly OutboxItem[]): void {
      const isSame = isSameQueue(items, changed)
      items = changed
      if (isSame) return
      if (readNumber(storage, account) !== number) stored = loadOutbox(storage, account)
      store(mergeChanges(stored, inStorage, items))
    },
    /** Takes out everything, also what other tabs put in. */
    empty(): void {
      items = inStorage = inDatabase = []
      emptied = true
      store([])
    },
    /** The tab's entries after what other tabs did to them: took them out, or wrote them to their connection. */
    follow(current: readonly OutboxItem[]): OutboxItem[] {
      const there = new Map(loadOutbox(storage, account).map((item) => [item.id, item]))
      const had = new Set(inStorage.map(({ id }) => id))
      const after = (list: readonly OutboxItem[]) =>
        list
          .filter(({ id }) => there.has(id) || !had.has(id))
          .map((item) =>
            item.wireAttempted === false && there.get(item.id)?.wireAttempted ? { ...item, wireAttempted: true } : item,
          )
      const followed = after(current)
      ;[items, inStorage, inDatabase] = [followed, after(inStorage), after(inDatabase)]
      return followed
    },
    /** Resolves once everything saved so far is in the database, or can't get there. */
    kept: (): Promise<unknown> => next ?? running,
  }
}
