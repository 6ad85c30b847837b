import { bareJid, sameBareJid } from '@/core/jid'
import { isRecord, recordOf } from '@/core/json'
import { changedFields } from '@/core/otherTab'
import { isHiddenProtocolBody } from '@/core/protocol/hiddenBody'

export interface ReplyTarget {
  id: string
  body: string
  /** JID of the quoted message's author. */
  from: string
}

/** What a queued message does now. `for`: what it waits for, however long, without counting failures. */
export type OutboxState =
  /** It is tried at that time by `steadyNow()`; at infinity another tab is to send it. */
  | { is: 'due'; at: number; for?: 'reader' | 'keys' | 'disk' | 'serverDisk' }
  /**
   * Not tried until the user decides about the recipient's devices, or a reader is seen for whom nobody keeps it. It holds
   * up no other, since the program's own messages need no decision.
   */
  | { is: 'parked'; for: 'trust' | 'reader' }
  /** Only the user has it tried again. */
  | { is: 'failed'; for?: undefined }

export type Lack = NonNullable<OutboxState['for']>

export const AT_ONCE = { is: 'due', at: 0 } as const

/** What happens to a message that was sent before. An own one is named by its id, and others as everybody knows them. */
export type MessageChange =
  | { kind: 'retract'; targetId: string }
  | { kind: 'edit'; targetId: string; body: string }
  /** All that the user reacts with since `at`, which earlier versions don't tell; `before`: what others see until then; `isKept`: the archive has it. */
  | {
      kind: 'reactions'
      targetId: string
      emojis: readonly string[]
      before: readonly string[]
      at?: number
      isKept?: true
    }

/** One queued message. */
export interface OutboxItem {
  /** Also the id of the shown message and of the stanza. */
  id: string
  /** Bare JID of the peer or the room. */
  to: string
  body: string
  /** In place of a text. */
  change?: MessageChange
  ts: number
  replyTo?: ReplyTarget
  state: OutboxState
  /** Failed attempts counted so far. */
  attempts: number
  /** The last failure was one of encryption. */
  omemoBlocked?: boolean
  /** Attempts that found that it must still wait. They only lengthen the pauses. */
  waits?: number
  /** The message was about to be written to the connection at least once. Unknown for those of early versions. */
  wireAttempted?: boolean
  /** The same for sending without encryption, which may then be repeated once. */
  wentPlain?: boolean
  error?: string
}

export type OutboxPhase = 'inflight' | 'failed' | 'retrying' | 'waiting' | Lack

export const OUTBOX_BODY_LIMIT = 60_000
export const OUTBOX_ITEM_LIMIT = 500
export const MAX_ATTEMPTS = 6

const RETRY_BASE_MS = 2000
const RETRY_CAP_MS = 120_000

/** Only a message that was never written to the connection may later be sent once without encryption. */
export const isPlaintextCandidate = (item: OutboxItem): boolean =>
  item.wireAttempted === false && item.omemoBlocked === true && !item.replyTo && !item.change

export function retryDelayMs(attempts: number, rand: number): number {
  const n = Math.max(1, Math.floor(attempts))
  return Math.round(Math.min(RETRY_CAP_MS, RETRY_BASE_MS * 2 ** (n - 1)) * (0.7 + rand * 0.6))
}

/** The item as for its first attempt. */
export function resetItem(item: OutboxItem): OutboxItem {
  return { ...item, state: AT_ONCE, attempts: 0, omemoBlocked: false, waits: undefined, error: undefined }
}

export const isParked = ({ state }: OutboxItem): boolean => state.is === 'parked'
export const isReaderAway = (state: OutboxState): boolean => state.is === 'parked' && state.for === 'reader'

/**
 * Whether only confirmed devices may get the message: so it is for what people write, not for the program's own
 * messages.
 */
export const needsConfirmedReaders = ({ id, to, body, change }: OutboxItem, account: string): boolean =>
  !change && !sameBareJid(to, account) && !isHiddenProtocolBody(body, { id })

/** Has the message tried at that time, also a parked one. */
export const tryAt = (item: OutboxItem, at: number): OutboxItem => ({
  ...item,
  state: item.state.is === 'due' ? { ...item.state, at } : { is: 'due', at },
})

/** When this tab tries the message; infinity: not by itself. */
export const dueAt = ({ state }: OutboxItem): number => (state.is === 'due' ? state.at : Infinity)

/** What goes one after the other: the texts of a chat, or the changes of one message. */
export const laneOf = ({ to, change }: OutboxItem): string => (change ? `${to} ${change.targetId}` : to)

/**
 * The next message of each chat, oldest first. One that waits for another attempt holds back the later ones, or they
 * would overtake it. A change only waits for the text that it names: a deletion mustn't stand behind later texts that
 * can't leave.
 */
export function nextItems(items: readonly OutboxItem[]): OutboxItem[] {
  const queued = new Set(items.map(({ id }) => id))
  const lanes = new Set<string>()
  return items
    .filter((item) => dueAt(item) < Infinity && !(item.change && queued.has(item.change.targetId)))
    .toSorted((a, b) => a.ts - b.ts)
    .filter((item) => !lanes.has(laneOf(item)) && lanes.add(laneOf(item)))
}

/** Whether the newer change makes the older one pointless. */
const replaces = (newer: MessageChange, older: MessageChange): boolean =>
  newer.targetId === older.targetId && (newer.kind === older.kind || newer.kind === 'retract')

/** Adds a change. What it replaces leaves the queue: of edits and of reactions only the newest counts. */
export function withNewest(items: readonly OutboxItem[], newest: OutboxItem & { change: MessageChange }): OutboxItem[] {
  const replaced = items.filter(({ to, change }) => change && to === newest.to && replaces(newest.change, change))
  const seen = replaced.find(({ change }) => change?.kind === 'reactions')?.change
  const { change } = newest
  const added =
    change.kind === 'reactions' && seen?.kind === 'reactions'
      ? { ...newest, change: { ...change, before: seen.before } }
      : newest
  return [...items.filter((item) => !replaced.includes(item)), added]
}

/** Replaces the item in its place or appends it. */
export function upsertItem(items: readonly OutboxItem[], item: OutboxItem): OutboxItem[] {
  return items.some(({ id }) => id === item.id)
    ? items.map((old) => (old.id === item.id ? item : old))
    : [...items, item]
}

export function outboxPhase({ state, attempts }: OutboxItem, inflight: boolean, online: boolean): OutboxPhase {
  // Shown also during an attempt, which mostly changes nothing.
  if (state.for && (online || state.is === 'parked')) return state.for
  if (inflight) return 'inflight'
  if (state.is === 'failed') return 'failed'
  return online && attempts > 0 ? 'retrying' : 'waiting'
}

export const outboxKey = (account: string): string => `tremzor.textOutbox.${bareJid(account)}`
const numberKey = (account: string) => `tremzor.textOutboxNumber.${bareJid(account)}`
const emptiedKey = (account: string) => `tremzor.textOutboxEmptied.${bareJid(account)}`

/** By tab: how many of its changes were known to whoever stored the queue. */
export type Heard = Readonly<Record<string, number>>

/** The stored form, which other tabs and earlier versions read and write, too. */
export interface StoredItem extends Omit<OutboxItem, 'state'> {
  state?: undefined
  nextAt: 0
  failed?: boolean
  held?: { for: Lack; away?: boolean; member?: string }
  /** Only on the first item. Earlier versions leave it as it is. */
  heard?: Heard
  /** Only earlier versions wrote these. In a group messages waited for one member's new device. */
  awaitingTrust?: boolean
  waitsFor?: Lack
  member?: string
}

export const storedItem = (item: OutboxItem): StoredItem => ({
  ...item,
  state: undefined,
  nextAt: 0,
  failed: item.state.is === 'failed' || undefined,
  held: item.state.for && { for: item.state.for, away: isReaderAway(item.state) || undefined },
})

function loadWait(lack: Lack | undefined, isAway = false): OutboxState {
  if (lack === 'trust' || (lack === 'reader' && isAway)) return { is: 'parked', for: lack }
  return lack ? { ...AT_ONCE, for: lack } : AT_ONCE
}

function isChange(value: unknown): boolean {
  if (!isRecord(value) || typeof value.targetId !== 'string') return false
  const { kind, body, emojis, before } = value
  const areTexts = (list: unknown) => Array.isArray(list) && list.every((emoji) => typeof emoji === 'string')
  if (kind === 'reactions') return areTexts(emojis) && areTexts(before)
  return kind === 'retract' || (kind === 'edit' && typeof body === 'string')
}

function loadItem(entry: unknown): OutboxItem[] {
  if (!entry || typeof entry !== 'object') return []
  const {
    nextAt: _,
    heard: _heard,
    failed,
    held,
    awaitingTrust,
    waitsFor,
    member = held?.member,
    ...item
  } = entry as StoredItem
  if (typeof item.id !== 'string' || typeof item.to !== 'string' || typeof item.body !== 'string') return []
  if (typeof item.ts !== 'number' || (item.change !== undefined && !isChange(item.change))) return []
  const attempts = typeof item.attempts === 'number' ? item.attempts : 0
  const error = typeof item.error === 'string' ? item.error : undefined // it is shown
  const lack = waitsFor ?? (awaitingTrust === undefined ? held?.for : awaitingTrust ? 'trust' : undefined)
  const state = failed ? { is: 'failed' as const } : loadWait(member ? undefined : lack, held?.away)
  return [{ ...item, attempts, error, state }]
}

/** After a restart every item that hasn't failed is due at once. */
export const loadItems = (stored: unknown): OutboxItem[] => (Array.isArray(stored) ? stored.flatMap(loadItem) : [])

export interface StoredQueue {
  items: OutboxItem[]
  heard?: Heard
}

/** `read` answers the stored queue, if the browser lets it. */
export function parseOutbox(read: () => string | null | undefined): StoredQueue {
  try {
    const stored: unknown = JSON.parse(read() ?? '[]')
    const { heard } = recordOf(Array.isArray(stored) && stored[0])
    return { items: loadItems(stored), heard: isRecord(heard) ? (heard as Heard) : undefined }
  } catch {
    return { items: [] }
  }
}

export const loadOutbox = (storage: Storage | null, account: string): StoredQueue =>
  parseOutbox(() => storage?.getItem(outboxKey(account)))

/** How often the stored queue was changed. */
export function readNumber(storage: Storage | null, account: string): number {
  try {
    return Number(storage?.getItem(numberKey(account))) || 0
  } catch {
    return 0
  }
}

/** What whoever emptied the queue last had heard of, as it is stored. Earlier versions leave it as it was. */
export function readEmptied(storage: Storage | null, account: string): string | null {
  try {
    return storage?.getItem(emptiedKey(account)) ?? null
  } catch {
    return null
  }
}

function saveEmptied(storage: Storage | null, account: string, heard: Heard | undefined): void {
  try {
    if (heard) storage?.setItem(emptiedKey(account), JSON.stringify(heard))
    else storage?.removeItem(emptiedKey(account))
  } catch {
    // Storage may be full: the queue is to be emptied all the same.
  }
}

const byId = (items: readonly OutboxItem[]) => new Map(items.map((item) => [item.id, item]))

/** What other tabs must know of a change: not when this one tries the item. */
function changes(before: OutboxItem | undefined, after: OutboxItem): Partial<OutboxItem> {
  const timeless = (item?: OutboxItem) => (item?.state.is === 'due' ? tryAt(item, 0) : item)
  return changedFields(timeless(before), timeless(after))
}

/** Whether both are stored as the same. */
const isAlike = (item: OutboxItem, other: OutboxItem | undefined): boolean =>
  item === other || Object.keys(changes(other, item)).length === 0

/** What another tab made of an item, tried when this one was to be. The same object if nothing changed. */
export function asTried(item: OutboxItem, own: OutboxItem | undefined): OutboxItem {
  if (!own || isAlike(item, own)) return own ?? item
  return own.state.is === 'due' && item.state.is === 'due' ? tryAt(item, own.state.at) : item
}

export const isSameQueue = (items: readonly OutboxItem[], others: readonly OutboxItem[]): boolean =>
  items.length === others.length && items.every((item, place) => isAlike(item, others[place]))

/**
 * Applies to `stored` what this tab changed between `before` and `after`, field by field: changes by other tabs stay, and
 * an item that another tab removed doesn't come back.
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
    const before = had.get(item.id)
    if (isAlike(own, before)) return [item]
    const merged = { ...item, ...changes(before, own) }
    return [item.wireAttempted && merged.wireAttempted === false ? { ...merged, wireAttempted: true } : merged]
  }
  return [...stored.flatMap(merge), ...after.filter(({ id }) => !had.has(id) && !there.has(id))]
}

/**
 * Answers whether the queue was stored. When storage refuses, the old queue and its number stay. The number is
 * stored with an emptied queue, too.
 */
export function saveOutbox(
  storage: Storage | null,
  account: string,
  items: readonly OutboxItem[],
  number: number,
  heard?: Heard,
): boolean {
  try {
    const [first, ...others] = items.map(storedItem)
    if (first) storage?.setItem(outboxKey(account), JSON.stringify([{ ...first, heard }, ...others]))
    else {
      saveEmptied(storage, account, heard) // first: another tab looks there as soon as it finds the queue gone
      storage?.removeItem(outboxKey(account))
    }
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
