import { bareJid, sameBareJid } from '@/core/jid'
import { isHiddenProtocolBody } from '@/core/protocol/hiddenBody'

export interface ReplyTarget {
  id: string
  body: string
  /** JID of the quoted message's author. */
  from: string
}

/** What keeps a text here through no fault of its own, however long. */
export interface Hold {
  for: 'trust' | 'reader' | 'keys' | 'disk' | 'serverDisk'
  /** Whose devices must be confirmed, when a group's text waits for that. */
  member?: string
}

/** One queued text. */
export interface OutboxItem {
  /** Equal to the id of the own bubble and of the stanza. */
  id: string
  /** Bare JID of the peer or the room. */
  to: string
  body: string
  ts: number
  replyTo?: ReplyTarget
  /** Failed attempts counted so far. */
  attempts: number
  /** Milliseconds; infinity once the item has failed, or while another tab is to send it. */
  nextAt: number
  failed?: boolean
  /** The last failure was one of encryption. */
  omemoBlocked?: boolean
  held?: Hold
  /** Tries that found it still missing. They only lengthen the pauses. */
  waits?: number
  /** The text was about to be written to the connection at least once; absent after a retry by hand. */
  wireAttempted?: boolean
  /** The same without encryption: it may still go out so once more. */
  wentPlain?: boolean
  error?: string
}

export type OutboxPhase = 'inflight' | 'failed' | 'retrying' | 'waiting' | Hold['for']

export const OUTBOX_BODY_LIMIT = 60_000
export const OUTBOX_ITEM_LIMIT = 500
export const MAX_ATTEMPTS = 6

const RETRY_BASE_MS = 2000
const RETRY_CAP_MS = 120_000

/** Only a text that never reached the connection may later go out once without encryption. */
export const isPlaintextCandidate = (item: OutboxItem): boolean =>
  item.wireAttempted === false && item.omemoBlocked === true && !item.replyTo

export function retryDelayMs(attempts: number, rand: number): number {
  const n = Math.max(1, Math.floor(attempts))
  return Math.round(Math.min(RETRY_CAP_MS, RETRY_BASE_MS * 2 ** (n - 1)) * (0.7 + rand * 0.6))
}

export function noteFailure(item: OutboxItem, error: string, now: number, rand: number): OutboxItem {
  const attempts = item.attempts + 1
  const failed = attempts >= MAX_ATTEMPTS
  return { ...item, attempts, error, failed, nextAt: failed ? Infinity : now + retryDelayMs(attempts, rand) }
}

/** Looks again after a growing pause, without an end. */
export function noteWait(item: OutboxItem, error: string, now: number, rand: number): OutboxItem {
  const waits = (item.waits ?? 0) + 1
  return { ...item, waits, error, nextAt: now + retryDelayMs(waits, rand) }
}

/** The item as fresh as for its first attempt. */
export function resetItem(item: OutboxItem, now: number): OutboxItem {
  return {
    ...item,
    attempts: 0,
    failed: false,
    omemoBlocked: false,
    held: undefined,
    waits: undefined,
    error: undefined,
    nextAt: now,
  }
}

/**
 * The user must decide about the recipient's devices first. Until then nobody tries it, and it holds up no other: what
 * the program says by itself needs no decision. A group's text that waits for one member is tried again and again.
 */
export const isParked = ({ held }: OutboxItem): boolean => held?.for === 'trust' && held.member === undefined

/** What people write to each other goes to confirmed devices only; what the program says by itself may go to others. */
export const needsConfirmedReaders = ({ id, to, body }: OutboxItem, account: string): boolean =>
  !sameBareJid(to, account) && !isHiddenProtocolBody(body, { id })

export const unpark = (item: OutboxItem, now: number): OutboxItem => ({ ...item, held: undefined, nextAt: now })

/**
 * The texts that are next in their chats, oldest first: one that waits for another try holds back the later ones,
 * or they would overtake it.
 */
export function nextItems(items: readonly OutboxItem[]): OutboxItem[] {
  const chats = new Set<string>()
  return items
    .filter((item) => !isParked(item) && item.nextAt < Infinity)
    .toSorted((a, b) => a.ts - b.ts)
    .filter(({ to }) => !chats.has(to) && chats.add(to))
}

/** Replaces the item in its place or appends it. */
export function upsertItem(items: readonly OutboxItem[], item: OutboxItem): OutboxItem[] {
  return items.some(({ id }) => id === item.id)
    ? items.map((old) => (old.id === item.id ? item : old))
    : [...items, item]
}

export function outboxPhase(item: OutboxItem, inflight: boolean, online: boolean): OutboxPhase {
  // Also while it is tried: mostly that changes nothing.
  if (item.held && (online || isParked(item))) return item.held.for
  if (inflight) return 'inflight'
  if (item.failed) return 'failed'
  return online && item.attempts > 0 ? 'retrying' : 'waiting'
}

export const outboxKey = (account: string): string => `tremzor.textOutbox.${bareJid(account)}`
const numberKey = (account: string) => `tremzor.textOutboxNumber.${bareJid(account)}`

/** How earlier versions stored what a text waits for. */
interface EarlierItem extends OutboxItem {
  awaitingTrust?: boolean
  waitsFor?: Hold['for']
  member?: string
}

function loadHold({ held, awaitingTrust, waitsFor, member }: EarlierItem): Hold | undefined {
  if (waitsFor) return { for: waitsFor, ...(member && { member }) }
  if (awaitingTrust === undefined) return held
  return awaitingTrust ? { for: 'trust' } : undefined
}

function loadItem(entry: unknown): OutboxItem[] {
  if (!entry || typeof entry !== 'object') return []
  const { awaitingTrust, waitsFor, member, ...item } = entry as EarlierItem
  if (typeof item.id !== 'string' || typeof item.to !== 'string' || typeof item.body !== 'string') return []
  if (typeof item.ts !== 'number') return []
  const attempts = typeof item.attempts === 'number' ? item.attempts : 0
  const error = typeof item.error === 'string' ? item.error : undefined // it is shown
  const held = loadHold({ ...item, awaitingTrust, waitsFor, member })
  return [{ ...item, attempts, error, ...(held && { held }), nextAt: item.failed ? Infinity : 0 }]
}

/** After a restart every item that hasn't failed is due at once. */
export const loadItems = (stored: unknown): OutboxItem[] => (Array.isArray(stored) ? stored.flatMap(loadItem) : [])

export function loadOutbox(storage: Storage | null, account: string): OutboxItem[] {
  try {
    return loadItems(JSON.parse(storage?.getItem(outboxKey(account)) ?? '[]'))
  } catch {
    return []
  }
}

/** How often the stored queue was changed. */
export function readNumber(storage: Storage | null, account: string): number {
  try {
    return Number(storage?.getItem(numberKey(account))) || 0
  } catch {
    return 0
  }
}

const byId = (items: readonly OutboxItem[]) => new Map(items.map((item) => [item.id, item]))

/** Whether both are stored as the same. */
function isAlike(item: OutboxItem, other: OutboxItem | undefined): boolean {
  if (item === other || !other) return item === other
  const fields = Object.keys({ ...item, ...other }) as (keyof OutboxItem)[]
  const isSame = (a: unknown, b: unknown) => a === b || JSON.stringify(a) === JSON.stringify(b)
  return fields.every((field) => field === 'nextAt' || isSame(item[field], other[field]))
}

export const isSameQueue = (items: readonly OutboxItem[], others: readonly OutboxItem[]): boolean =>
  items.length === others.length && items.every((item, place) => isAlike(item, others[place]))

/**
 * Does to `stored` what this tab did between `before` and `after`, entry by entry: what another tab did meanwhile stays
 * done, and an entry that it took out doesn't come back.
 */
export function mergeChanges(
  stored: readonly OutboxItem[],
  before: readonly OutboxItem[],
  after: readonly OutboxItem[],
): OutboxItem[] {
  const [there, had, has] = [byId(stored), byId(before), byId(after)]
  const merge = (item: OutboxItem): OutboxItem[] => {
    const own = has.get(item.id)
    if (!own) return had.has(item.id) ? [] : [item]
    if (isAlike(own, had.get(item.id))) return [item]
    return [item.wireAttempted && own.wireAttempted === false ? { ...own, wireAttempted: true } : own]
  }
  return [...stored.flatMap(merge), ...after.filter(({ id }) => !had.has(id) && !there.has(id))]
}

/** The stored form of a queue; due times mean nothing to the next run. */
export const storedItems = (items: readonly OutboxItem[]): OutboxItem[] => items.map((item) => ({ ...item, nextAt: 0 }))

/**
 * Answers whether it is stored. A storage that refuses keeps what it had, with the old number. An emptied queue keeps
 * its number too.
 */
export function saveOutbox(
  storage: Storage | null,
  account: string,
  items: readonly OutboxItem[],
  number: number,
): boolean {
  try {
    if (items.length > 0) storage?.setItem(outboxKey(account), JSON.stringify(storedItems(items)))
    else storage?.removeItem(outboxKey(account))
    storage?.setItem(numberKey(account), String(number))
    return true
  } catch {
    return false // full or blocked storage
  }
}

export function outboxStorage(): Storage | null {
  try {
    return localStorage
  } catch {
    return null
  }
}
