import { mergeChanges, type OutboxItem, upsertItem } from '@/xmpp/outbox/outboxItems'
import { openQueueCopies, type RecordDatabase } from '@/xmpp/outbox/queueCopies'

/** A message that another tab, or the database, removed from the queue; `left` when the server has it. */
export interface Gone {
  item: OutboxItem
  left: boolean
}

export type KeptTexts = ReturnType<typeof keepTexts>

/** The queued messages of one account, in memory and in storage, which all tabs of the account share. */
export function keepTexts(account: string, storage: Storage | null, database: RecordDatabase | null) {
  const copies = openQueueCopies(account, storage, database)
  let items: readonly OutboxItem[] = copies.first
  /** Ids found in the stored queue, which another tab may have read before. */
  const found = new Set(items.map(({ id }) => id))
  let reading = copies.newest?.then(takeNewest)

  const find = (id: string) => items.find((item) => item.id === id)
  const withoutThem = (before: readonly OutboxItem[], hasLeft: (item: OutboxItem) => boolean): Gone[] =>
    before.filter(({ id }) => !find(id)).map((item) => ({ item, left: hasLeft(item) }))

  function replace(next: readonly OutboxItem[]): void {
    items = next
    copies.save(items)
  }

  /** Replaces what local storage held by the newest stored queue. What the user did in the meantime stays done. */
  function takeNewest(newest: Awaited<typeof copies.newest>): Gone[] {
    if (!reading) return [] // the queue was emptied or closed meanwhile
    reading = undefined
    if (!newest) return []
    const { stored, known } = newest
    const before = items
    for (const { id } of stored) if (!find(id)) found.add(id)
    replace(mergeChanges(stored, known, items))
    return withoutThem(before, ({ id }) => copies.hasLeft(id))
  }

  return {
    account,
    items: () => items,
    find,
    replace,
    put: (item: OutboxItem) => replace(upsertItem(items, item)),
    /** The server has the message. */
    noteLeft(id: string): void {
      copies.noteLeft(id)
      replace(items.filter((item) => item.id !== id))
    },
    hasLeft: copies.hasLeft,
    /** Set while the database is being read. Nothing may be sent then: it may know better what is still queued. */
    reading: () => reading,
    /** Whether only local storage lists the message so far, and the database hasn't confirmed it yet. */
    isDoubtful: (item: OutboxItem) => reading !== undefined && copies.first.includes(item),
    /** Whether a tab that has the keys finds the message, and sends it. */
    isElsewhere: (id: string) => found.has(id) || copies.isShared(id),
    /** Resolves once everything is stored, or can't be. */
    saved: copies.kept,
    withUnkept: copies.withUnkept,
    /**
     * Follows a change by another tab, which wrote `written`: by now it may have sent what it had only begun to send.
     * Answers what is new or different, and the messages that are gone.
     */
    follow(written: readonly OutboxItem[]): { changed: OutboxItem[]; gone: Gone[] } {
      if (reading) return { changed: [], gone: [] }
      const before = items
      items = copies.follow(items)
      return {
        changed: items.filter((item) => !before.includes(item)),
        gone: withoutThem(before, (item) =>
          [item, ...written].some(({ id, wireAttempted }) => id === item.id && wireAttempted === true),
        ),
      }
    },
    /** Another account's queue, or this one loaded again, takes its place: results that come late are ignored. */
    close: () => void (reading = undefined),
    /** Empties the queue, also of what other tabs put in. */
    empty(): void {
      reading = undefined
      items = []
      copies.empty()
    },
  }
}
