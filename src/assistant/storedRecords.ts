import { lowerCaseRu } from '@/assistant/commands/foldRussian'
import { bareJid } from '@/core/jid'
import { recordOf } from '@/core/json'
import { keepItem } from '@/core/keptStorage'
import { readItem } from '@/core/storedItem'

/** Of timers, phrases and records of the memory alike. */
const ID = /^[\w-]{1,80}$/
const PERSON = /^[^\s@/]+@[^\s@/]+$/
const CONTROL_CHARACTER = /\p{Cc}/u

export const hasControlCharacter = (text: string): boolean => CONTROL_CHARACTER.test(text)
export const isRecordId = (value: unknown): value is string => typeof value === 'string' && ID.test(value)
export const isPersonJid = (jid: string): boolean => PERSON.test(jid) && !hasControlCharacter(jid)

/** Where an account's records lie; null for what is no person's address. */
export function accountKey(prefix: string, jid: string | null): string | null {
  const account = bareJid(jid?.trim())
  return isPersonJid(account) ? prefix + account : null
}

/** A list in the local storage: `{"v": 1, [name]: […]}`. */
export interface RecordList<T extends { id: string }> {
  name: string
  maxLength: number
  maxCount: number
  /** The entry, cleaned; null when it isn't valid. Its id is looked at already. */
  read: (entry: Record<string, unknown> & { id: string }) => T | null
}

function readText<T extends { id: string }>(text: string, list: RecordList<T>): T[] | null {
  if (text.length > list.maxLength) return null
  const stored = recordOf(JSON.parse(text))
  const entries = stored.v === 1 ? stored[list.name] : null
  if (!Array.isArray(entries) || entries.length > list.maxCount) return null
  const records = new Map<string, T>()
  for (const value of entries as unknown[]) {
    const entry = recordOf(value)
    const { id } = entry
    const record = isRecordId(id) && !records.has(id) ? list.read({ ...entry, id }) : null
    if (!record) return null
    records.set(record.id, record)
  }
  return [...records.values()]
}

/** Empty without a stored list. One bad entry makes it unreadable, so null: whoever sees that must not overwrite it. */
export function readRecords<T extends { id: string }>(key: string | null, list: RecordList<T>): T[] | null {
  if (!key) return null
  try {
    const text = readItem(key) ?? localStorage.getItem(key) // which throws where there is no storage
    return text === null ? [] : readText(text, list)
  } catch {
    return null
  }
}

/** False unless the storage holds the records now. An empty list takes no room. */
export function writeRecords<T extends { id: string }>(
  key: string,
  list: RecordList<T>,
  records: readonly T[],
): boolean {
  const text = records.length > 0 ? JSON.stringify({ v: 1, [list.name]: records }) : null
  if (text && text.length > list.maxLength) return false
  return keepItem(key, text) && readItem(key) === text
}

/** Phrases and records of the memory are the same when only their letters' case differs. */
export const sameText = (one: string, other: string): boolean => lowerCaseRu(one) === lowerCaseRu(other)
