import { recordOf } from '@/core/json'
import { writeItem } from '@/core/storedItem'

/** What went wrong lately on this device, by tab and kind only: no texts, names or addresses. Must never log. */

export const LOCAL_ERROR_AREAS = [
  'app',
  'passport',
  'chats',
  'shuttle',
  'vpn',
  'link',
  'zozazud',
  'shop',
  'sos',
  'bay',
  'partner',
  'tre',
] as const
export type LocalErrorArea = (typeof LOCAL_ERROR_AREAS)[number]

const LOCAL_ERROR_CODES = [
  'unexpected',
  'screen',
  'connection',
  'encryption',
  'send',
  'attachment',
  'update',
  'sync',
  'external',
  'storage',
  'import',
  'export',
  'start',
  'media',
  'voice',
] as const
export type LocalErrorCode = (typeof LOCAL_ERROR_CODES)[number]

interface LocalErrorEntry {
  /** Time of the latest occurrence, in ms. */
  at: number
  area: LocalErrorArea
  code: LocalErrorCode
  /** How many occurrences in a row the entry stands for, 1 to 999. */
  count: number
}

const STORAGE_KEY = 'tremzor.local-errors.v1'
const MAX_STORED_LENGTH = 16_384
const MAX_ENTRIES = 100
const MAX_COUNT = 999
const MAX_AGE_MS = 7 * 24 * 3_600_000
const MAX_FUTURE_MS = 60_000
const SAME_RUN_MS = 15_000

let entries: readonly LocalErrorEntry[] | undefined
let shownArea: LocalErrorArea | 'all' | undefined
const listeners = new Set<() => void>()

const isArea = (value: unknown): value is LocalErrorArea => LOCAL_ERROR_AREAS.includes(value as LocalErrorArea)
const isCode = (value: unknown): value is LocalErrorCode => LOCAL_ERROR_CODES.includes(value as LocalErrorCode)

function readEntry(value: unknown, now: number): LocalErrorEntry[] {
  const { at, area, code, count } = recordOf(value)
  if (!isArea(area) || !isCode(code)) return []
  if (!Number.isSafeInteger(at) || !Number.isSafeInteger(count)) return []
  const [time, times] = [at as number, count as number]
  if (now - time >= MAX_AGE_MS || time - now > MAX_FUTURE_MS || times < 1 || times > MAX_COUNT) return []
  return [{ at: time, area, code, count: times }]
}

function loadEntries(): LocalErrorEntry[] {
  try {
    const text = localStorage.getItem(STORAGE_KEY)
    if (!text || text.length > MAX_STORED_LENGTH) return []
    const list: unknown = JSON.parse(text)
    const now = Date.now()
    return Array.isArray(list) ? list.slice(0, MAX_ENTRIES).flatMap((value) => readEntry(value, now)) : []
  } catch {
    return []
  }
}

function notify(): void {
  for (const listener of listeners)
    try {
      listener()
    } catch {
      // A broken screen must not stop the others, and logging it would come back here.
    }
}

/** Newest first. The same list until the next report. */
export const getLocalErrors = (): readonly LocalErrorEntry[] => (entries ??= loadEntries())

export function reportLocalError(area: LocalErrorArea, code: LocalErrorCode): void {
  if (typeof window === 'undefined' || !isArea(area) || !isCode(code)) return
  const now = Date.now()
  const old = getLocalErrors()
  const last = old.find((entry) => entry.area === area && entry.code === code && now - entry.at < SAME_RUN_MS)
  const count = Math.min(MAX_COUNT, (last?.count ?? 0) + 1)
  const rest = old.filter((entry) => entry !== last && now - entry.at < MAX_AGE_MS)
  entries = [{ at: now, area, code, count }, ...rest].slice(0, MAX_ENTRIES)
  writeItem(STORAGE_KEY, JSON.stringify(entries)) // if not, the journal goes on in memory
  notify()
}

export function subscribeLocalErrors(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Opens the journal dialog on one tab's errors, or on all. */
export function showLocalErrors(area: LocalErrorArea | 'all' = 'all'): void {
  shownArea = area
  notify()
}

export function hideLocalErrors(): void {
  shownArea = undefined
  notify()
}

export const shownLocalErrorsArea = (): LocalErrorArea | 'all' | undefined => shownArea
