import { makeId } from '@/core/ids'
import { parseJson, recordOf } from '@/core/json'
import { log } from '@/core/log/logger'
import { changeRecord } from '@/core/recordDatabase'
import { steadyNow } from '@/core/serverTime'
import { withTimeout } from '@/core/withTimeout'
import {
  asTried,
  type Heard,
  isSameQueue,
  loadItems,
  loadOutbox,
  mergeChanges,
  OUTBOX_ITEM_LIMIT,
  type OutboxItem,
  outboxKey,
  readEmptied,
  readNumber,
  saveOutbox,
  type StoredItem,
  storedItem,
  type StoredQueue,
} from '@/xmpp/outbox/outboxItems'

/** The database for the second copy. */
export interface RecordDatabase {
  /** Replaces a record by what `change` makes of it, at once for all tabs. Answering nothing leaves it as it is. */
  change(key: string, change: (stored: unknown) => unknown): Promise<void>
}

export const browserDatabase = (): RecordDatabase | null =>
  typeof indexedDB === 'undefined' || !indexedDB ? null : { change: changeRecord }

/** What the database holds. */
interface QueueCopy<Item = OutboxItem> {
  /** Increases with each change: the copy with the higher number is the newer. */
  number: number
  items: Item[]
  /** Ids of the last messages that were sent: local storage may still list them. */
  left: string[]
}

/**
 * A database that doesn't answer within this time can't be opened. A busy device takes ten seconds right after a start,
 * and giving up earlier would lose messages that only the database has.
 */
const PATIENCE_MS = 30_000

/** So long a tab remembers its changes: any other that isn't asleep hears of them sooner. */
const HEARD_MS = 60_000
/** Each start of a tab counts as another one. */
const MOST_TABS = 20

function parseCopy(stored: unknown): QueueCopy {
  const { number, items, left } = (stored ?? {}) as QueueCopy
  if (!Number.isFinite(number) || !Array.isArray(items)) return { number: 0, items: [], left: [] }
  return {
    number,
    items: loadItems(items),
    left: Array.isArray(left) ? left.filter((id) => typeof id === 'string') : [],
  }
}

/**
 * Stores an account's queue twice: local storage answers at once, but forgets its last minute when the browser is
 * killed; the database is slower and keeps everything. All tabs of the account share both; the one that has the keys
 * sends for all.
 *
 * So a tab never stores what it sees, but does its own change to what is there (`mergeChanges`). Still, another tab reads
 * it only a moment later, and may write over it before. Therefore each tab counts its changes, and stores with the queue
 * how many of each tab's it had heard of. Whoever misses changes of its own there makes them again:
 *
 * | Tab A                                              | Tab B                          | Stored queue | Heard of |
 * | -------------------------------------------------- | ------------------------------ | ------------ | -------- |
 * | puts in "one": its 1st change                      |                                | one          | A 1      |
 * |                                                    | puts in "two": its 1st change  | one, two     | A 1, B 1 |
 * | doesn't see that yet, puts in "three": its 2nd     |                                | one, three   | A 2      |
 * |                                                    | misses its 1st, makes it again | all three    | A 2, B 1 |
 */
export function openQueueCopies(account: string, storage: Storage | null, database: RecordDatabase | null) {
  const opened = loadOutbox(storage, account)
  const first = opened.items
  let number = readNumber(storage, account)
  let items: readonly OutboxItem[] = first
  /** What each copy holds as far as this tab knows, or soon will: the difference to `items` must still be written. */
  let inStorage: readonly OutboxItem[] = first
  /** This tab's last changes: another one may write over them. */
  let lately: { count: number; at: number; before: readonly OutboxItem[]; after: readonly OutboxItem[] }[] = []
  /** What was told with an emptied queue before this tab last put something in. Found unchanged, it is out of date. */
  let formerEmptied: string | null | undefined
  let heard = heardByWriter(opened) ?? {}
  let count = 0
  const tab = makeId('tab')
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

  const changeDatabase = (change: (copy: QueueCopy) => QueueCopy<StoredItem> | undefined) =>
    usable
      ? withTimeout(
          usable.change(outboxKey(account), (stored) => change(parseCopy(stored))),
          PATIENCE_MS,
          'no answer',
        )
      : Promise.resolve()

  /** What whoever stored the queue had heard of. `empty()` and earlier versions tell nothing. */
  function heardByWriter(stored: StoredQueue): Heard | undefined {
    if (stored.items.length > 0) return stored.heard
    const emptied = readEmptied(storage, account)
    return emptied && emptied !== formerEmptied ? (recordOf(parseJson(emptied)) as Heard) : undefined
  }

  /** Makes this tab's changes again that another one wrote over, in `queue`: what is stored, or a copy of it. */
  function mend(
    stored: StoredQueue,
    queue: readonly OutboxItem[] = stored.items,
  ): { queue: OutboxItem[]; isOverwritten: boolean } {
    const known = heardByWriter(stored)
    heard = known ?? heard
    lately = known ? lately.filter(({ at }) => steadyNow() - at < HEARD_MS) : []
    const undone = lately.filter((change) => change.count > (heard[tab] ?? 0))
    const mended = undone.reduce((done, { before, after }) => mergeChanges(done, before, after), queue)
    return {
      // What another tab had removed before doesn't come back.
      queue: mended.filter((item) => queue.includes(item) || items.some(({ id }) => id === item.id)),
      isOverwritten: undone.length > 0,
    }
  }
  const readStorage = () => mend(loadOutbox(storage, account))

  /** Two tabs that save at the same moment can bring back a message that was sent. */
  const withoutSent = (queue: readonly OutboxItem[]) =>
    queue.filter(({ wireAttempted, id }) => !wireAttempted || !left.includes(id))

  /**
   * The copy with the higher number counts, and the other one follows. `known`: what this tab had read from it, or
   * written there, so far.
   */
  async function readNewest(): Promise<{ stored: readonly OutboxItem[]; known: readonly OutboxItem[] }> {
    const numberAtStart = number
    let isDatabaseNewer = false
    await changeDatabase((copy) => {
      left = [...copy.left, ...left]
      inDatabase = copy.items
      number = Math.max(number, copy.number)
      isDatabaseNewer = copy.number > numberAtStart
      if (isDatabaseNewer) return undefined
      inDatabase = withoutSent(readStorage().queue)
      return { number, items: inDatabase.map(storedItem), left: copy.left }
    })
    // Meanwhile other tabs may have sent some, or the user dropped them.
    return isDatabaseNewer
      ? { stored: inDatabase, known: first }
      : { stored: withoutSent(readStorage().queue), known: inStorage }
  }
  const newest = database ? readNewest().catch(giveUp) : undefined

  let running: Promise<unknown> = Promise.resolve(newest)
  let next: Promise<unknown> | undefined

  /** One write at a time; changes made meanwhile go together into the next. */
  async function write(): Promise<void> {
    await running
    next = undefined
    const [known, saved, savedNumber, isAnew] = [emptied ? [] : inDatabase, items, number, emptied]
    emptied = false
    const withSaved = (there: readonly OutboxItem[]) => mergeChanges(isAnew ? [] : there, known, saved)
    running = changeDatabase((copy) => {
      const merged = withSaved(copy.items)
      const queued = new Set(merged.map(({ id }) => id))
      const gone = [...new Set([...copy.left, ...left])].filter((id) => !queued.has(id))
      return {
        number: Math.max(savedNumber, copy.number),
        items: merged.map(storedItem),
        left: gone.slice(-OUTBOX_ITEM_LIMIT),
      }
    }).then(() => {
      if (usable) inDatabase = withSaved(inDatabase) // it may have followed another tab meanwhile
    }, giveUp)
    await running
  }

  /** Answers whether local storage took it. */
  function storeBoth(queue: readonly OutboxItem[], told?: Heard): boolean {
    number = Math.max(number, readNumber(storage, account)) + 1
    if (usable) next ??= write()
    return saveOutbox(storage, account, queue, number, told)
  }

  function store(queue: readonly OutboxItem[]): void {
    // What is only done again is no new change: several tabs would outdo each other for ever.
    const isChange = !isSameQueue(inStorage, items)
    const { [tab]: _, ...others } = heard
    const told = Object.fromEntries([...Object.entries(others).slice(1 - MOST_TABS), [tab, count + Number(isChange)]])
    if (!storeBoth(queue, told)) return
    heard = told
    if (queue.length > 0) formerEmptied = readEmptied(storage, account)
    if (isChange) lately.push({ count: ++count, at: steadyNow(), before: inStorage, after: items })
    inStorage = items
  }

  return {
    /** What local storage held. */
    first,
    /** The queue according to both copies. Never rejects; undefined when there is no database. */
    newest,
    hasLeft: (id: string): boolean => left.includes(id),
    noteLeft(id: string): void {
      left = [...left, id].slice(-OUTBOX_ITEM_LIMIT)
    },
    save(changed: readonly OutboxItem[]): void {
      const isSame = isSameQueue(items, changed)
      items = changed
      const { queue, isOverwritten } = readStorage()
      if (!isSame || isOverwritten) store(mergeChanges(queue, inStorage, items))
    },
    /** Empties the queue, also of what other tabs put in. */
    empty(): void {
      items = inStorage = inDatabase = []
      lately = []
      emptied = true
      storeBoth(items)
    },
    /**
     * This tab's items after the changes of other tabs, with what those put in. When this tab tries an item is its own
     * matter.
     */
    follow(current: readonly OutboxItem[]): OutboxItem[] {
      const { queue, isOverwritten } = readStorage()
      const there = withoutSent(queue)
      items = mergeChanges(there, inStorage, current).map((item) =>
        asTried(
          item,
          current.find(({ id }) => id === item.id),
        ),
      )
      inDatabase = mergeChanges(there, inStorage, inDatabase)
      inStorage = there
      if (isOverwritten) store(items)
      return [...items]
    },
    /** Whether other tabs find the item, too. */
    isShared: (id: string): boolean => inStorage.some((item) => item.id === id),
    /** The stored queue with what neither copy took of this tab's. */
    withUnkept: (stored: readonly OutboxItem[]): OutboxItem[] =>
      mergeChanges(mend(loadOutbox(storage, account), stored).queue, [...inDatabase, ...inStorage], items),
    /** Resolves once all changes are in the database, or can't be stored. */
    kept: (): Promise<unknown> => next ?? running,
  }
}
