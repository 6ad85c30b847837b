import { parseItem, writeItem } from '@/core/storedItem'

/** What happened to the connection and to updates, for the user. */
export interface StatusJournalEntry {
  /** Of the latest occurrence, in ms. */
  at: number
  kind: 'net' | 'update' | 'human' | 'check'
  text: string
  /** How many times in a row. */
  count: number
}

const STORAGE_KEY = 'tremzor.status.journal'
const LIMIT = 200
const STORED = 50
const LONGEST_TEXT = 200

export function appendJournalEntry(
  list: readonly StatusJournalEntry[],
  { at, kind, text }: Omit<StatusJournalEntry, 'count'>,
): StatusJournalEntry[] {
  const short = text.length > LONGEST_TEXT ? `${text.slice(0, LONGEST_TEXT - 1)}…` : text
  const last = list.at(-1)
  if (last?.kind === kind && last.text === short) return [...list.slice(0, -1), { ...last, at, count: last.count + 1 }]
  return [...list, { at, kind, text: short, count: 1 }].slice(-LIMIT)
}

function readEntry(value: unknown): StatusJournalEntry[] {
  const { at, kind, text, count } = (value ?? {}) as Record<string, unknown>
  if (typeof at !== 'number' || typeof text !== 'string' || typeof kind !== 'string') return []
  return [{ at, kind: kind as StatusJournalEntry['kind'], text, count: typeof count === 'number' ? count : 1 }]
}

export function loadJournal(): StatusJournalEntry[] {
  const list = parseItem(STORAGE_KEY)
  return Array.isArray(list) ? list.flatMap(readEntry).slice(-STORED) : []
}

/** Where nothing can be stored, it goes on in memory. */
export const saveJournal = (list: readonly StatusJournalEntry[]): void =>
  void writeItem(STORAGE_KEY, JSON.stringify(list.slice(-STORED)))
