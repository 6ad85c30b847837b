import {
  accountKey,
  hasControlCharacter,
  readRecords,
  type RecordList,
  sameText,
  writeRecords,
} from '@/assistant/storedRecords'
import { makeId } from '@/core/ids'

export const MEMORY_MAX_CHARS = 300
const MAX_ITEMS = 40

/** Something that the user asked to be remembered. */
export interface MemoryItem {
  id: string
  text: string
}

type Failure = 'invalid' | 'duplicate' | 'limit' | 'changed' | 'unavailable'
type MemoryResult = { ok: true } | { ok: false; reason: Failure }

export const memoryErrorTexts: Record<Failure, string> = {
  invalid: 'Введите короткую запись.',
  duplicate: 'Такая запись уже есть.',
  limit: 'Память заполнена. Можно удалить ненужную запись.',
  changed: 'Запись изменилась. Откройте её заново.',
  unavailable: 'Не удалось сохранить запись на этом устройстве.',
}

const memoryStorageKey = (jid: string) => accountKey('tremzor.tre.memory.v1:', jid)

/** One line, trimmed; null for what can be no record. */
function normalizeMemoryText(value: unknown): string | null {
  if (typeof value !== 'string') return null
  const text = value.normalize().trim()
  return text && text.length <= MEMORY_MAX_CHARS && !hasControlCharacter(text) ? text : null
}

const ITEMS: RecordList<MemoryItem> = {
  name: 'items',
  maxLength: 80_000,
  maxCount: MAX_ITEMS,
  read({ id, text: stored }) {
    const text = normalizeMemoryText(stored)
    return text ? { id, text } : null
  },
}

/** Null when there is no memory for the account, or it is damaged. */
export const readMemoryItems = (jid: string): MemoryItem[] | null => readRecords(memoryStorageKey(jid), ITEMS)

const isSame = (one: MemoryItem, other: MemoryItem) => one.id === other.id && one.text === other.text

/** A new record, or another text for `previous`, which must still be as the user saw it. */
export function saveMemory(jid: string, value: string, previous?: MemoryItem): MemoryResult {
  const failed = (reason: Failure): MemoryResult => ({ ok: false, reason })
  const key = memoryStorageKey(jid)
  const text = normalizeMemoryText(value)
  if (!key || !text) return failed('invalid')
  const items = readRecords(key, ITEMS)
  if (!items) return failed('unavailable')
  if (previous && !items.some((item) => isSame(item, previous))) return failed('changed')
  if (items.some((item) => item.id !== previous?.id && sameText(item.text, text))) return failed('duplicate')
  if (!previous && items.length >= MAX_ITEMS) return failed('limit')
  const saved = { id: previous?.id ?? makeId('tre-memory-'), text }
  const next = previous ? items.map((item) => (item.id === saved.id ? saved : item)) : [...items, saved]
  return writeRecords(key, ITEMS, next) ? { ok: true } : failed('unavailable')
}

/** False when the record isn't as the user saw it any more, or can't be removed. */
export function removeMemoryItem(jid: string, item: MemoryItem): boolean {
  const key = memoryStorageKey(jid)
  const items = readRecords(key, ITEMS)
  if (!key || !items?.some((other) => isSame(other, item))) return false
  return writeRecords(
    key,
    ITEMS,
    items.filter((other) => other.id !== item.id),
  )
}
