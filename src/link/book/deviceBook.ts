import { isRecord, parseJson, recordOf } from '@/core/json'
import { readItem, writeItem } from '@/core/storedItem'
import { changeNotice, followStorage } from '@/link/changeNotice'
import { isLinkNumber, storedJid } from '@/link/storedForms'
import { LINK_KINDS, type LinkKind } from '@/link/frames/packet'

/** The devices that linked contacts announced lately. */

const KEY_PREFIX = 'tremzor.link.book.v2:'
const LONGEST_BOOK = 128_000
const MAX_ENTRIES = 80
const MAX_AGE_MS = 7 * 24 * 3_600_000

export interface LinkCard {
  id: string
  jid: string
  kind: LinkKind
  /** Its computer password opens it without a question. */
  open: boolean
  /** When the card was stored. */
  at: number
}

/** A number that two people claimed. */
interface Conflict {
  id: string
  at: number
}

/** Lists are newest first. */
interface LinkBook {
  version: 2
  cards: readonly LinkCard[]
  conflicts: readonly Conflict[]
  /** After too many conflicts no card is believed until then. */
  quarantinedUntil: number
}

/** As stored: nothing in it is checked. */
interface RawBook {
  cards: readonly unknown[]
  conflicts: readonly unknown[]
  quarantinedUntil: unknown
}

const EMPTY: RawBook = { cards: [], conflicts: [], quarantinedUntil: 0 }

/** Books that the storage refused, by key: they live until the program ends. */
const unsaved = new Map<string, LinkBook>()
let lastRead: { key: string; text: string; book: RawBook } | undefined
const changes = changeNotice((tell) => followStorage(KEY_PREFIX, tell))

export const subscribeLinkBook = changes.subscribe
export const linkBookVersion = changes.version

const isFresh = (at: unknown, now: number): at is number =>
  typeof at === 'number' && at >= 0 && at <= now && now - at <= MAX_AGE_MS

const newestFirst = <T extends Conflict>(entries: Iterable<T>): T[] =>
  [...entries].toSorted((a, b) => b.at - a.at || (a.id < b.id ? -1 : 1)).slice(0, MAX_ENTRIES)

function parseLinkCard(value: unknown, now: number): LinkCard | undefined {
  if (!isRecord(value)) return undefined
  const { id, kind, open, at } = value
  const jid = storedJid(value.jid)
  if (!jid || !isLinkNumber(id) || !isFresh(at, now) || typeof open !== 'boolean') return undefined
  return LINK_KINDS.includes(kind as LinkKind) ? { id, jid, kind: kind as LinkKind, open, at } : undefined
}

/** What still counts now. Numbers that two people claimed lose all their cards. */
function linkCardsNormalize(book: RawBook, now: number): LinkBook {
  const claims = new Map<string, number>()
  const claim = (id: string, ...times: number[]) => claims.set(id, Math.max(claims.get(id) ?? 0, ...times))
  for (const entry of book.conflicts)
    if (isRecord(entry) && isLinkNumber(entry.id) && isFresh(entry.at, now)) claim(entry.id, entry.at)

  const lastOfNumber = new Map<string, LinkCard>()
  const kept = new Map<string, LinkCard>()
  for (const value of book.cards) {
    const card = parseLinkCard(value, now)
    if (!card) continue
    const earlier = lastOfNumber.get(card.id)
    if (earlier && earlier.jid !== card.jid) claim(card.id, earlier.at, card.at)
    lastOfNumber.set(card.id, card)
    const key = `${card.jid} ${card.id}`
    if (card.at >= (kept.get(key)?.at ?? 0)) kept.set(key, card)
  }

  const until = book.quarantinedUntil
  const isPlausible = typeof until === 'number' && until > now && until - now <= MAX_AGE_MS
  const tooMany = claims.size > MAX_ENTRIES
  return {
    version: 2,
    cards: newestFirst([...kept.values()].filter((card) => !claims.has(card.id))),
    conflicts: newestFirst(Array.from(claims, ([id, at]) => ({ id, at }))),
    quarantinedUntil: Math.max(isPlausible ? until : 0, tooMany ? Math.max(...claims.values()) + MAX_AGE_MS : 0),
  }
}

function parseStored(text: string): RawBook {
  const { version, cards, conflicts, quarantinedUntil } = recordOf(text.length <= LONGEST_BOOK && parseJson(text))
  const isWhole = version === 2 && Array.isArray(cards) && Array.isArray(conflicts)
  return isWhole ? { cards, conflicts, quarantinedUntil } : EMPTY
}

/** Parsed once per stored text: lists ask for it at every change of a contact. */
function readStored(key: string): RawBook {
  const text = readItem(key) ?? ''
  if (lastRead?.key !== key || lastRead.text !== text) lastRead = { key, text, book: parseStored(text) }
  return lastRead.book
}

function storageKey(account: string): string | undefined {
  const jid = storedJid(account)
  return jid && KEY_PREFIX + encodeURIComponent(jid)
}

const isTime = (now: number) => Number.isFinite(now) && now >= 0

export function loadLinkBook(account: string, now: number): LinkBook {
  const key = storageKey(account)
  if (!key || !isTime(now)) return linkCardsNormalize(EMPTY, 0)
  const stored = readStored(key)
  const own = unsaved.get(key)
  if (!own) return linkCardsNormalize(stored, now)
  const joined = {
    cards: [...stored.cards, ...own.cards],
    conflicts: [...stored.conflicts, ...own.conflicts],
    quarantinedUntil: Math.max(Number(stored.quarantinedUntil) || 0, own.quarantinedUntil),
  }
  const book = linkCardsNormalize(joined, now)
  unsaved.set(key, book)
  return book
}

/** Keeps a card that a linked contact sent. "ambiguous": somebody else claims its number, or the book is closed. */
export function storeLinkCard(account: string, value: LinkCard, now = Date.now()): 'stored' | 'ambiguous' | 'ignored' {
  const key = storageKey(account)
  const card = isTime(now) ? parseLinkCard(value, now) : undefined
  if (!key || !card) return 'ignored'
  const old = loadLinkBook(account, now)
  const book = linkCardsNormalize(
    {
      ...old,
      cards: [...old.cards, card],
      conflicts: old.conflicts.map((entry) =>
        entry.id === card.id ? { id: card.id, at: Math.max(entry.at, card.at) } : entry,
      ),
    },
    now,
  )
  if (writeItem(key, JSON.stringify(book))) unsaved.delete(key)
  else unsaved.set(key, book)
  changes.tell()
  return book.quarantinedUntil || book.conflicts.some(({ id }) => id === card.id) ? 'ambiguous' : 'stored'
}

export function getLinkCards(account: string, now = Date.now()): readonly LinkCard[] {
  const book = loadLinkBook(account, now)
  return book.quarantinedUntil ? [] : book.cards
}

export const findLinkCard = (account: string, number: string, now = Date.now()): LinkCard | null =>
  getLinkCards(account, now).find(({ id }) => id === number) ?? null

/** Whose computer this is can't be told: the number must not be used. */
export function isLinkIdConflicted(account: string, number: string, now = Date.now()): boolean {
  if (!storedJid(account) || !isLinkNumber(number)) return false
  const book = loadLinkBook(account, now)
  return book.quarantinedUntil > 0 || book.conflicts.some(({ id }) => id === number)
}
