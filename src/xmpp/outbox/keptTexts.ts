import { mergeChanges, type OutboxItem, upsertItem } from '@/xmpp/outbox/outboxItems'
import { openQueueCopies, type RecordDatabase } from '@/xmpp/outbox/queueCopies'

/** A text that was taken out of the list from outside; `left` when the server has it. */
export interface Gone {
  item: OutboxItem
  left: boolean
}

export type KeptTexts = ReturnType<typeof keepTexts>

/** The waiting texts of one account, in memory and on the disk. All tabs of the account share what lies there. */
export function keepTexts(account: string, storage: Storage | null, database: RecordDatabase | null) {
  const copies = openQueueCopies(account, storage, database)
  let items: readonly OutboxItem[] = copies.first
  /** What was in the stored queue: another tab may be sending it. */
  const found = new Set(items.map(({ id }) => id))
  let reading = copies.newest?.then(takeNewest)

  const find = (id: string) => items.find((item) => item.id === id)
  const withoutThem = (before: readonly OutboxItem[], hasLeft: (item: OutboxItem) => boolean): Gone[] =>
    before.filter(({ id }) => !find(id)).map((item) => ({ item, left: hasLeft(item) }))

  function replace(next: readonly OutboxItem[]): void {
    items = next
    copies.save(items)
  }

  /** What both copies say replaces what local storage held. What the user did in the meantime stays done. */
  function takeNewest(stored: readonly OutboxItem[] | undefined): Gone[] {
    if (!reading) return [] // emptied or closed meanwhile
    reading = undefined
    if (!stored) return []
    const before = items
    for (const { id } of stored) if (!find(id)) found.add(id)
    replace(mergeChanges(stored, copies.first, items))
    return withoutThem(before, ({ id }) => copies.hasLeft(id))
  }

  return {
    account,
    items: () => items,
    find,
    replace,
    put: (item: OutboxItem) => replace(upsertItem(items, item)),
    /** The server has it. */
    noteLeft(id: string): void {
      copies.noteLeft(id)
      replace(items.filter((item) => item.id !== id))
    },
    hasLeft: copies.hasLeft,
    /** While the database is being read, nothing may leave: its copy may know better what still waits. */
    reading: () => reading,
    /** Whether local storage listed it, and the database hasn't confirmed yet that it still waits. */
    isDoubtful: (item: OutboxItem) => reading !== undefined && copies.first.includes(item),
    wasFound: (id: string) => found.has(id),
    /** The user handles it in this tab. */
    claim: (id: string) => void found.delete(id),
    /** Resolves once everything is on the disk, or can't get there. */
    saved: copies.kept,
    /** Another tab changed the stored queue. Answers what is gone with it. */
    follow(): Gone[] {
      if (reading) return []
      const before = items
      items = copies.follow(items)
      return withoutThem(before, ({ wireAttempted }) => wireAttempted === true)
    },
    /** Another account's texts, or these ones opened anew, take their place: what is read late changes nothing. */
    close: () => void (reading = undefined),
    /** Takes out everything, also what other tabs put in. */
    empty(): void {
      reading = undefined
      items = []
      copies.empty()
    },
  }
}
