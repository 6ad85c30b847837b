import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findSameIdentity } from '@/core/session/messageIndex'
import { isUnsent } from '@/core/session/messageMerge'
import { messageIdentity, PLACE_STEP, placeOf } from '@/core/session/messageOrder'
import { asItself, isOtherEntry } from '@/core/session/sameMessage'

/*
 * A message keeps the place that it got when it came. The archive tells seconds and an order: it places what it brings
 * around the messages that stand well already. Who asks when:
 *
 * | A message                                  | asks                  | and stands                                  |
 * | ------------------------------------------ | --------------------- | ------------------------------------------- |
 * | comes, or is written                       | `placeAtEnd`          | at the end of its chat                      |
 * | came while the keys weren't loaded         | `placeOfArrival`      | above what was written since                |
 * | had to wait, and leaves now                | `dateByLeaving`       | at the end, with those that wait behind it  |
 * | is confirmed by the server                 | `placeByConfirmation` | below what the server had before            |
 * | waits while another own device writes      | `followOtherDevice`   | below what that one wrote                   |
 * | is told again by a room                    | `placeByTime`         | where its time belongs                      |
 * | is read in a page of the archive           | `placePage`           | in the page's order, around what stands     |
 * | was missed, and is read oldest first       | `createForwardPlaces` | below all that was read before              |
 *
 * `createArchiveClock` gives the messages of one second times that keep their order.
 */

const SECOND_MS = 1000

const lastPlaces = perAccount(() => new Map<string, number>())

/**
 * The end of a chat, for a message that comes, is written or is sent now. Messages may be decrypted in another order.
 */
export function placeAtEnd(peer: string, list: readonly ChatMessage[]): number {
  const chat = bareJid(peer)
  const last = Math.max(lastPlaces().get(chat) ?? 0, list.length ? placeOf(list.at(-1)!) : 0)
  const place = Math.max(serverNow() * PLACE_STEP, last + PLACE_STEP)
  lastPlaces().set(chat, place)
  return place
}

/** By chat, the places of messages that are still being decrypted. */
const opening = perAccount(() => new Map<string, Set<{ place: number }>>())
/** By chat, what waits for them. */
const onceOpen = perAccount(() => new Map<string, (() => void)[]>())

/** To be called when a message has come; the returned function, once it is decrypted. */
export function noteOpening(peer: string, place: number): () => void {
  const chat = bareJid(peer)
  const texts = opening().get(chat) ?? new Set()
  const text = { place }
  opening().set(chat, texts.add(text))
  return () => {
    texts.delete(text)
    if (texts.size > 0) return
    const acts = onceOpen().get(chat) ?? []
    onceOpen().delete(chat)
    queueMicrotask(() => acts.forEach((act) => act())) // whoever decrypted it puts it into its chat first
  }
}

/** Acts when no message of the chat is being decrypted: what is said of several must not overtake them. */
export function whenAllOpen(peer: string, act: () => void): void {
  const chat = bareJid(peer)
  if (opening().get(chat)?.size) onceOpen().set(chat, [...(onceOpen().get(chat) ?? []), act])
  else act()
}

/** The same for one that was put off: whatever is written or leaves from now on stands below it. */
export function notePutOff(peer: string, arrivedAt: number): () => void {
  const chat = bareJid(peer)
  const place = arrivedAt * PLACE_STEP
  lastPlaces().set(chat, Math.max(lastPlaces().get(chat) ?? 0, place))
  return noteOpening(chat, place + PLACE_STEP - 1) // at most there: see `placeOfArrival`
}

const openingPlaces = (peer: string) => [...(opening().get(bareJid(peer)) ?? [])].map(({ place }) => place)

export const isAnyOpeningBelow = (peer: string, place: number): boolean =>
  openingPlaces(peer).some((other) => other > place)

/** Messages are decrypted side by side: one may be there before another that came earlier. */
export const isAnyOpeningAbove = (peer: string, place: number): boolean =>
  openingPlaces(peer).some((other) => other < place)

/** Where a message stands that came at that time and was put off since: above what was written meanwhile. */
export function placeOfArrival(list: readonly ChatMessage[], arrivedAt: number): number {
  const before = list.findLast((message) => placeOf(message) < (arrivedAt + 1) * PLACE_STEP)
  return Math.max(arrivedAt * PLACE_STEP, before ? placeOf(before) + 1 : 0)
}

/** The message at that place, unless it is there already: what merely comes again stays where it stands. */
export function placedOnce(message: ChatMessage, place: number, list: readonly ChatMessage[]): ChatMessage {
  const find = (same: ChatMessage) => findSameIdentity(list, same)
  return find(asItself(message, find)) ? message : { ...message, place }
}

/** The place of the last message that has left, or came, and fits. */
function lastPlace(list: readonly ChatMessage[], fits: (message: ChatMessage) => boolean): number {
  const last = list.findLast((message) => !isUnsent(message) && fits(message))
  return last ? placeOf(last) : 0
}

/** The first place below `last` in the second in which the server dates a message, or right after it. */
const placeInSecond = (ts: number, last: number): number =>
  Math.max((ts - (ts % SECOND_MS)) * PLACE_STEP, last + PLACE_STEP)

/** Where a message stands that somebody else than the archive repeats with its time, below the one at `after`. */
export const placeByTime = (list: readonly ChatMessage[], time: number, after: number): number =>
  placeInSecond(
    time,
    Math.max(
      after,
      lastPlace(list, ({ ts }) => ts <= time),
    ),
  )

/** The indexes of a longest rising run, the last first. */
function longestRise(values: readonly (number | undefined)[]): number[] {
  const lengths: number[] = []
  const before: number[] = []
  let top = -1
  for (const [n, value] of values.entries()) {
    if (value === undefined) continue
    lengths[n] = 1
    before[n] = -1
    for (let m = 0; m < n; m++)
      if (values[m] !== undefined && values[m]! < value && lengths[m]! >= lengths[n]!) {
        lengths[n] = lengths[m]! + 1
        before[n] = m
      }
    if (top < 0 || lengths[n]! >= lengths[top]!) top = n
  }
  const run: number[] = []
  for (let n = top; n >= 0; n = before[n]!) run.push(n)
  return run
}

interface KnownInPage {
  /** The page's messages, by the names that they have in the chat. */
  page: readonly ChatMessage[]
  /** Where they stand there; none for new ones. */
  places: readonly (number | undefined)[]
  /** The first place that stays as it is. */
  firstStaying?: number
}

/** The place of the last message that was said before the whole page. */
function endOfEarlier(list: readonly ChatMessage[], { page, places, firstStaying }: KnownInPage, before: number) {
  const time = page[0]?.ts ?? 0 // a page may hold read marks alone
  const second = time - (time % SECOND_MS)
  // What stands above the first one that stays, and isn't in the page, was said before it. Lines about calls are in no
  // archive: a reloaded page has them before all texts.
  const isEarlier = (other: ChatMessage) => {
    if (firstStaying !== undefined && !other.callEvent) return placeOf(other) < firstStaying
    // What came live has its milliseconds, the archive none. One writes, and calls at once; hardly the other way round.
    return other.ts < (other.callEvent ? second : second + SECOND_MS) && placeOf(other) < before
  }
  // So was what the page merely repeats, unless it is here by a later copy: where it stands, it was said first.
  const isRepeated = (message: ChatMessage, n: number) =>
    places[n] === undefined && (findSameIdentity(list, message)?.ts ?? Infinity) <= message.ts
  const saidInPage = new Set(page.filter((message, n) => !isRepeated(message, n)).map(messageIdentity))
  return lastPlace(list, (other) => !saidInPage.has(messageIdentity(other)) && isEarlier(other))
}

/**
 * Gives the messages of one archive page, oldest first, their places in the chat, all between `after` and `before`. Of
 * those that the chat has already, the longest run in the archive's order stays where it is. A text that was sent twice
 * has two entries in the archive, and stands by the first: its other entry says nothing about its place. Messages
 * without room in their second stay near it, or what is placed by its time alone would stand on their wrong side.
 */
export function placePage(
  list: readonly ChatMessage[],
  page: readonly ChatMessage[],
  { after = 0, before = Infinity }: { after?: number; before?: number } = {},
): ChatMessage[] {
  const find = (message: ChatMessage) => findSameIdentity(list, message)
  const same = page.map((message) => asItself(message, find))
  const places = same.map((message) => {
    const stored = find(message)
    return stored && !isOtherEntry(stored, message) ? placeOf(stored) : undefined
  })
  const isBetween = (place?: number) => place !== undefined && place > after && place < before
  const run = longestRise(places.map((place) => (isBetween(place) ? place : undefined)))
  const staying = new Set(run)
  const known = { page: same, places, firstStaying: places[run.at(-1)!] }
  let last = Math.max(after, endOfEarlier(list, known, before))

  const inPage = new Set(same.map(messageIdentity))
  return page.map((message, n) => {
    if (staying.has(n)) return { ...message, place: (last = places[n]!) }
    let end = n
    while (end < page.length && !staying.has(end)) end++
    const next = end < page.length ? places[end]! : before
    const wanted = placeInSecond(message.ts, last)
    if (wanted + (end - n) * PLACE_STEP < next) last = wanted
    else {
      const neighbour = list.findLast((other) => placeOf(other) < next && !inPage.has(messageIdentity(other)))
      const from = Math.max(last, neighbour ? placeOf(neighbour) : 0, next - SECOND_MS * PLACE_STEP)
      last = from + (next - from) / (end - n + 1)
    }
    return { ...message, place: last }
  })
}
