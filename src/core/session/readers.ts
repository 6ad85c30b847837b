import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIds } from '@/core/session/messageIndex'

const STORAGE_KEY = 'tremzorchat-readby'
const MAX_KEYS = 4000
/** Nicks and ids are other people's words, and long ones would leave no room for drafts. */
const MAX_CHARACTERS = 500_000
const SAVE_DELAY_MS = 400

/** Who displayed which room message, the oldest entries first. It outlives the messages, which are loaded again. */
let cache: Map<string, readonly string[]> | undefined
let saveTimer: ReturnType<typeof setTimeout> | undefined

const cacheKey = (room: string, id: string) => `${bareJid(room)}|${id}`

function load(): Map<string, readonly string[]> {
  if (cache) return cache
  cache = new Map()
  try {
    const stored = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}') as { by?: unknown; order?: unknown } | null
    const by = new Map<string, unknown>(Object.entries(stored?.by ?? {}))
    const order: unknown[] = Array.isArray(stored?.order) ? stored.order : []
    for (const key of order) {
      const nicks = typeof key === 'string' ? by.get(key) : undefined
      if (Array.isArray(nicks))
        cache.set(
          key as string,
          nicks.filter((nick) => typeof nick === 'string'),
        )
    }
  } catch {
    // Unreadable: the readers are collected anew.
  }
  return cache
}

/** Each key is stored twice. */
const lengthOf = ([key, nicks]: [string, readonly string[]]) => 2 * key.length + nicks.join('","').length + 12

function dropOldest(readers: Map<string, readonly string[]>) {
  let length = [...readers].reduce((sum, entry) => sum + lengthOf(entry), 0)
  for (const entry of readers) {
    if (length <= MAX_CHARACTERS) break
    length -= lengthOf(entry)
    readers.delete(entry[0])
  }
}

function saveSoon() {
  clearTimeout(saveTimer)
  saveTimer = setTimeout(() => {
    const readers = load()
    dropOldest(readers)
    try {
      localStorage.setItem(STORAGE_KEY, JSON.stringify({ by: Object.fromEntries(readers), order: [...readers.keys()] }))
    } catch (error) {
      log.warn('msg', 'readby persist failed', { error })
    }
  }, SAVE_DELAY_MS)
}

export function rememberReader(room: string, ids: readonly string[], nick: string): void {
  const readers = load()
  let changed = false
  for (const id of ids) {
    const key = cacheKey(room, id)
    const nicks = readers.get(key) ?? []
    if (!id || nicks.includes(nick)) continue
    readers.set(key, [...nicks, nick])
    changed = true
  }
  if (!changed) return
  for (const oldest of readers.keys()) {
    if (readers.size <= MAX_KEYS) break
    readers.delete(oldest)
  }
  saveSoon()
}

/** The message with the readers who were reported before it, or the id that they named, was known. */
export function withKnownReaders(room: string, message: ChatMessage): ChatMessage {
  const { readBy = [] } = message
  const readers = load()
  const nicks = new Set([...readBy, ...messageIds(message).flatMap((id) => readers.get(cacheKey(room, id)) ?? [])])
  return nicks.size > readBy.length ? { ...message, readBy: [...nicks] } : message
}

export function forgetReaders(room: string): void {
  const readers = load()
  const before = readers.size
  for (const key of readers.keys()) if (key.startsWith(cacheKey(room, ''))) readers.delete(key)
  if (readers.size < before) saveSoon()
}
