import { log } from '@/core/log/logger'
import { readRecord, writeRecord } from '@/core/recordDatabase'
import { withTimeout } from '@/xmpp/client/withTimeout'
import {
  loadItems,
  loadOutbox,
  OUTBOX_ITEM_LIMIT,
  type OutboxItem,
  outboxKey,
  readNumber,
  saveOutbox,
  storedItems,
} from '@/xmpp/outbox/outboxItems'

/** Where the second copy lies. */
export interface RecordDatabase {
  read(key: string): Promise<unknown>
  write(key: string, value: unknown): Promise<void>
}

export const browserDatabase = (): RecordDatabase | null =>
  typeof indexedDB === 'undefined' || !indexedDB ? null : { read: readRecord, write: writeRecord }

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

function parseCopy(stored: unknown): QueueCopy | undefined {
  if (!stored || typeof stored !== 'object') return undefined
  const { number, items, left } = stored as QueueCopy
  if (!Number.isFinite(number) || !Array.isArray(items)) return undefined
  return {
    number,
    items: loadItems(items),
    left: Array.isArray(left) ? left.filter((id) => typeof id === 'string') : [],
  }
}

export type QueueCopies = ReturnType<typeof openQueueCopies>

/**
 * The stored queue of an account, twice: local storage answers at once, but forgets its last minute when the browser
 * is killed; the database takes a moment and keeps everything.
 */
export function openQueueCopies(account: string, storage: Storage | null, database: RecordDatabase | null) {
  const first = loadOutbox(storage, account)
  let number = readNumber(storage, account)
  let items: readonly OutboxItem[] = first
  let left: string[] = []
  let usable = database

  /** A database that failed once isn't waited for again: local storage alone serves. */
  const giveUp = (error: unknown) => {
    usable = null
    log.warn('msg', 'the queue has no second copy', error)
    return undefined
  }

  async function readNewer(from: RecordDatabase): Promise<OutboxItem[] | undefined> {
    const numberAtStart = number
    const copy = parseCopy(await withTimeout(from.read(outboxKey(account)), PATIENCE_MS, 'no answer'))
    if (!copy) return undefined
    left = [...copy.left, ...left]
    number = Math.max(number, copy.number)
    return copy.number > numberAtStart ? copy.items : undefined
  }
  const newer = database ? readNewer(database).catch(giveUp) : undefined

  let running: Promise<unknown> = Promise.resolve(newer)
  let next: Promise<unknown> | undefined

  /** One at a time; whatever changes meanwhile goes together into the next. */
  async function write(): Promise<void> {
    await running
    next = undefined
    if (!usable) return
    const copy: QueueCopy = { number, items: storedItems(items), left }
    running = withTimeout(usable.write(outboxKey(account), copy), PATIENCE_MS, 'no answer').catch(giveUp)
    await running
  }

  return {
    /** What local storage held. */
    first,
    /** What the database held, if that is newer. Never rejects. */
    newer,
    hasLeft: (id: string): boolean => left.includes(id),
    noteLeft(id: string): void {
      left = [...left, id].slice(-OUTBOX_ITEM_LIMIT)
    },
    save(changed: readonly OutboxItem[]): void {
      items = changed
      number = Math.max(number, readNumber(storage, account)) + 1
      saveOutbox(storage, account, items, number)
      if (usable) next ??= write()
    },
    /** Resolves once everything saved so far is in the database, or can't get there. */
    kept: (): Promise<unknown> => next ?? running,
  }
}
