import { perAccount } from '@/core/account/perAccount'
import type { ChatPrefEntry } from '@/core/chatprefs/chatPrefEntry'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { isOurTextId } from '@/core/ids'
import { bareJid, conversationKey } from '@/core/jid'
import { log } from '@/core/log/logger'
import { areKeysElsewhere } from '@/core/ports'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import type { Contact } from '@/core/session/contact'
import { changeContact, patchContact } from '@/core/session/contactList'
import { isClearedSince, type MovedMark, nextMark } from '@/core/session/deletedHere'
import { compareMessages, PLACE_STEP, placeOf } from '@/core/session/messageOrder'
import { findSameIdentity } from '@/core/session/messageIndex'
import { messagePreviewText } from '@/core/session/messagePreview'
import { findMeant } from '@/core/session/sameMessage'
import type { GetSession, SetSession } from '@/core/session/sessionState'

/*
 * What the list tells of a chat: how many texts wait to be read, and the last line. Nobody counts them. They follow from
 * the chat's texts and from how far it was read, whenever either changes.
 *
 * - Kept is the mark: the last text of somebody else that was read (`readUpToId`, `readUpToTs`). It rises, unless that text
 *   is removed, and the user's devices tell each other theirs. What stands after it is unread, whenever it came.
 * - A page that doesn't have the texts yet goes by the number that it kept, until they are there.
 * - Where nobody has read yet, all from before `since` is no news.
 */

/** The archive's name for a text, which no sender can choose. */
const nameOf = ({ stanzaIds, id }: ChatMessage) => stanzaIds?.[0]?.id ?? id

const isTheirs = ({ mine }: ChatMessage): boolean => !mine

/** Other programs may not tell how far their user has read: he has seen what stood before his answer. */
const isAnswerElsewhere = (message: ChatMessage) =>
  message.mine && !message.callEvent && !isOurTextId(message.originId ?? message.id) && !isSignalModeMessage(message)

const prefs = useChatPrefs.getState

/** What was kept of a chat when its first texts came into this page: its number speaks of others, too. */
const kept = perAccount(() => ({ isAllHere: false, byPeer: new Map<string, ChatPrefEntry>() }))

/** All texts that are stored are here: from now on they alone count. */
export function countAllTexts(): void {
  kept().isAllHere = true
  kept().byPeer.clear()
}

function keptOf(peer: string): ChatPrefEntry {
  const { isAllHere, byPeer } = kept()
  if (!byPeer.has(peer)) byPeer.set(peer, isAllHere ? {} : prefs().get(peer))
  return byPeer.get(peer)!
}

/** A text that is here as well as where the time comes from, by two clocks. */
const CLOCKS_MS = 24 * 3_600_000

/**
 * The text of somebody else that the archive calls so, or else the first one whose sender does: in a group everybody can
 * take the archive's name for the id of his own. Nobody looks for it in years of texts.
 */
function textNamed(list: readonly ChatMessage[], wanted = '', wantedTs = 0): ChatMessage | undefined {
  const first = (wantedTs - CLOCKS_MS) * PLACE_STEP // a wrong clock gives wrong times, but places at the end
  let called: ChatMessage | undefined
  for (let at = list.length - 1; wanted && at >= 0 && placeOf(list[at]!) >= first; at--) {
    const { mine, id, originId, stanzaIds } = list[at]!
    if (mine) continue
    if (stanzaIds?.some((entry) => entry.id === wanted)) return list[at]
    if (id === wanted || originId === wanted) called = list[at]
  }
  return called
}

/** Tells of a text whether it is the last one that was read. All after that one aren't. */
function isLastRead(
  list: readonly ChatMessage[],
  { readUpToId, readUpToTs = 0 }: ChatPrefEntry,
): (message: ChatMessage) => boolean {
  const read = textNamed(list, readUpToId, readUpToTs)
  return (message) =>
    isTheirs(message) ? (read ? message === read : message.ts <= readUpToTs) : isAnswerElsewhere(message)
}

/** Whether the chat's number speaks of texts that this page doesn't have. */
export const isNumberKept = (peer: string): boolean => Boolean(kept().byPeer.get(peer)?.unread)

/** Up to here nothing is news where nobody has read yet. */
const newsBegin = (account: string, { since = 0, lastTs = 0 }: ChatPrefEntry): number =>
  Math.max(prefs().get(account).since ?? 0, since, lastTs)

/** The mark of a chat in which nobody has read yet. */
function beginReading(account: string, { jid: peer, mamComplete }: Contact, list: readonly ChatMessage[]): void {
  const { lastTs, unread } = prefs().get(peer)
  if (!unread) return prefs().setReadState(peer, { readUpToTs: newsBegin(account, prefs().get(peer)) })
  // Earlier versions kept nothing but the number then.
  if (!kept().isAllHere && !mamComplete) return
  const known = list.filter((message) => isTheirs(message) && !message.retracted && message.ts <= (lastTs || Infinity))
  prefs().setReadState(peer, { readUpToTs: known.at(-1 - unread)?.ts ?? 0 })
}

/**
 * Where 1 was read, 3 are kept as unread up to 4, and the page gets 4 and 5: that makes 4. As soon as it has 1, too, the
 * texts alone count, and one that was deleted for all no longer does.
 */
function countUnread(
  { jid: peer, mamComplete }: Contact,
  list: readonly ChatMessage[],
): Pick<ChatPrefEntry, 'unread' | 'unreadToId'> {
  const mark = prefs().get(peer)
  const before = keptOf(peer)
  const isRead = isLastRead(list, mark)
  const counted = textNamed(list, before.unread ? before.unreadToId : '', before.lastTs)
  const isCounted = (message: ChatMessage) => (counted ? message === counted : message.ts <= (before.lastTs ?? 0))

  let unread = 0
  /** How many of them came after those that the kept number speaks of. */
  let later: number | undefined
  let at = list.length - 1
  for (; at >= 0 && !isRead(list[at]!); at--) {
    if (isCounted(list[at]!)) later ??= unread
    if (isTheirs(list[at]!) && !list[at]!.retracted) unread++
  }
  const newest = list.findLast(isTheirs)
  const unreadToId = newest && nameOf(newest)
  // From the mark to the newest one that was counted, all are here. A missed call tells nothing of the texts around it.
  const isWhole = mamComplete && !areKeysElsewhere() // without them an archive tells little
  if (!before.unread || isWhole || (at >= 0 && !list[at]!.callEvent && (counted || later === undefined))) {
    kept().byPeer.set(peer, {})
    return { unread, unreadToId }
  }
  const more = later ?? unread
  return {
    unread: more + (mark.readUpToTs === undefined ? before.unread : Math.max(before.unread, unread - more)),
    unreadToId: more > 0 || counted ? unreadToId : before.unreadToId,
  }
}

/** Chats of which somebody still finds out whether the user looks at them. */
const undecided = perAccount(() => new Map<string, number>())

/** A page without a history of its own begins with the missed calls. What came after them is still in the archive. */
const lacksTexts = ({ jid, mamLoaded }: Contact, list: readonly ChatMessage[]): boolean =>
  !mamLoaded && list.every(({ callEvent }) => callEvent) && (prefs().get(jid).lastTs ?? 0) > list.at(-1)!.ts

/** The contact with what its texts tell. */
export function withTexts(account: string, contact: Contact, list: readonly ChatMessage[]): Contact {
  const { jid } = contact
  const last = list.at(-1)
  if (!last) {
    const before = prefs().get(jid)
    // Who clears a chat right before a crash finds the number of before.
    if (before.unread && isClearedSince(account, jid, before)) prefs().setReadState(jid, { unread: 0 })
    return patchContact(contact, { unread: prefs().get(jid).unread ?? 0 })
  }
  if (prefs().get(jid).readUpToTs === undefined) beginReading(account, contact, list)
  const { unread = 0, unreadToId } = countUnread(contact, list)
  if (lacksTexts(contact, list)) return patchContact(contact, { unread })
  prefs().setReadState(jid, { unread, unreadToId, lastTs: last.ts })
  return patchContact(contact, {
    unread: undecided().has(jid) ? Math.min(unread, contact.unread ?? 0) : unread,
    lastPreview: messagePreviewText(last),
    lastTs: last.ts,
  })
}

function follow(set: SetSession, get: GetSession, peer: string): void {
  const { jid, contacts, messages } = get()
  if (!jid) return
  const list = messages[conversationKey(jid, peer)] ?? []
  const next = changeContact(contacts, peer, (contact) => withTexts(bareJid(jid), contact, list))
  if (next !== contacts) set({ contacts: next })
}

/** The first texts of a chat come into this page. */
export const beginNumber = (peer: string): unknown => kept().byPeer.delete(peer)

/** The user has seen all that is known of the chat. What is still to come, he hasn't. */
export function readAll(set: SetSession, get: GetSession, peer: string): void {
  const { jid, messages } = get()
  const { unread, unreadToId, lastTs, readUpToId, readUpToTs = 0 } = prefs().get(peer)
  const newest = textNamed(messages[conversationKey(jid ?? '', peer)] ?? [], unreadToId)
  // A group that is entered again tells its past bit by bit: the mark doesn't go back to what is here so far.
  const isBefore = readUpToId !== undefined && newest && newest.ts < readUpToTs
  if (unread || (newest && unreadToId !== readUpToId && !isBefore)) {
    prefs().patch(peer, { readUpToId: unreadToId }) // also when earlier versions didn't name it
    prefs().setReadState(peer, { unread: 0, readUpToTs: newest?.ts ?? lastTs })
    kept().byPeer.set(peer, {})
  }
  follow(set, get, peer)
}

/** Whether all that the chat's number tells of is open before the user: a tab without the keys lacks some, or has it locked. */
export function isUnreadShown(get: GetSession, peer: string): boolean {
  if (!areKeysElsewhere()) return true
  const mark = prefs().get(peer)
  const list = get().messages[conversationKey(get().jid ?? '', peer)] ?? []
  const unread = list.slice(list.findLastIndex(isLastRead(list, mark)) + 1).filter(isTheirs)
  return unread.length >= (mark.unread ?? 0) && !unread.some(({ omemoError }) => omemoError)
}

/** So long a slow line may hold back a text. */
const ON_ITS_WAY_MS = 60_000

/**
 * The chat is read, and its texts go. What comes next is news, also when it was on its way already: by the server's time
 * it may stand before the last one, which was dated as it came.
 */
export function readAndEmpty(set: SetSession, get: GetSession, peer: string): void {
  readAll(set, get, peer)
  markBefore(peer)
}

function markBefore(peer: string): void {
  const { readUpToTs } = prefs().get(peer)
  if (readUpToTs) prefs().patch(peer, { readUpToTs: readUpToTs - ON_ITS_WAY_MS })
}

/**
 * Of a chat's texts only these stay. Where the last one that was read goes, the one before it bears the mark: a time alone
 * would hide what was on its way.
 */
export function keepMark(
  peer: string,
  list: readonly ChatMessage[],
  left: readonly ChatMessage[],
): MovedMark | undefined {
  const { readUpToId, readUpToTs } = prefs().get(peer)
  const read = textNamed(list, readUpToId, readUpToTs)
  if (!read || left.some((message) => compareMessages(message, read) === 0)) return undefined
  const before = left.findLast((message) => isTheirs(message) && compareMessages(message, read) < 0)
  if (before) prefs().patch(peer, { readUpToId: nameOf(before), readUpToTs: before.ts })
  else markBefore(peer)
  return before && [nameOf(read), nameOf(before)]
}

/** How far each chat was read when its user came to it, and when that was. */
const visits = perAccount(() => new Map<string, ChatPrefEntry & { cameAt: number }>())

/** How far he had seen the chat when something took him past the rest. */
function leftAt(peer: string): ChatPrefEntry | undefined {
  const { leftAtId, leftAtTs } = prefs().get(peer)
  return leftAtTs === undefined ? undefined : { readUpToId: leftAtId, readUpToTs: leftAtTs }
}

function setLeftAt(peer: string, { readUpToId, readUpToTs = 0 }: ChatPrefEntry): void {
  prefs().patch(peer, { leftAtId: readUpToId, leftAtTs: readUpToTs, leftNewestId: prefs().get(peer).unreadToId })
}

/** He goes to the end from here, or to a text that he looked for. Whoever answers what came since then talks on. */
export function leaveOff(peer: string): void {
  const entry = prefs().get(peer)
  if (entry.unread) setLeftAt(peer, leftAt(peer) ?? entry)
  else if (entry.leftNewestId !== entry.unreadToId) forgetLeftOff(peer)
}

export function forgetLeftOff(peer: string): void {
  if (leftAt(peer)) prefs().patch(peer, { leftAtId: undefined, leftAtTs: undefined, leftNewestId: undefined })
}

/** The first text that something took him past. */
export function firstLeft(peer: string, list: readonly ChatMessage[]): ChatMessage | undefined {
  const mark = leftAt(peer)
  return mark && list.slice(list.findLastIndex(isLastRead(list, mark)) + 1).find(isTheirs)
}

/** He reads on there, and has seen the chat down to that text. */
export function readOn(peer: string, list: readonly ChatMessage[], seen: ChatMessage): void {
  const next = list.indexOf(seen) + 1
  const last = list.slice(0, next).findLast(isTheirs)
  if (!list.slice(next).some(isTheirs)) forgetLeftOff(peer)
  else if (last && nameOf(last) !== prefs().get(peer).leftAtId)
    setLeftAt(peer, { readUpToId: nameOf(last), readUpToTs: last.ts })
}

/** The user comes to the chat, which will be marked as read. */
export function noteVisit(account: string, peer: string, readsOn = true): void {
  const entry = { ...prefs().get(peer), ...(readsOn && leftAt(peer)) }
  visits().set(bareJid(peer), {
    ...entry,
    readUpToTs: entry.readUpToTs ?? newsBegin(bareJid(account), entry),
    cameAt: Date.now(),
  })
}

/**
 * What the user had missed when he came to the chat, also what the archive tells only now. `isWhole` when the last text
 * that he had read is here too.
 */
export function missedTexts(peer: string, list: readonly ChatMessage[]): { texts: ChatMessage[]; isWhole: boolean } {
  const visit = visits().get(bareJid(peer))
  if (!visit) return { texts: [], isWhole: true }
  const isRead = isLastRead(list, visit)
  const cameAt = serverNow() - (Date.now() - visit.cameAt)
  const readAt = list.findLastIndex(isRead)
  const isMissed = ({ mine, retracted, fromArchive, ts }: ChatMessage) =>
    !mine && !retracted && ts <= (fromArchive ? cameAt : (visit.lastTs ?? 0))
  return { texts: list.slice(readAt + 1).filter(isMissed), isWhole: readAt >= 0 }
}

/** Those of a chat's texts that its user has seen. */
export function seenTexts(peer: string, list: readonly ChatMessage[]): readonly ChatMessage[] {
  const mark = prefs().get(peer)
  return mark.unread ? list.slice(0, list.findLastIndex(isLastRead(list, mark)) + 1) : list
}

/** The mark of whoever has read down to that text, unless it stands there. `isOlder` when it stands further down. */
function markAt(peer: string, list: readonly ChatMessage[], text: ChatMessage) {
  const { readUpToId, readUpToTs = 0 } = prefs().get(peer)
  const last = list.slice(0, list.lastIndexOf(text) + 1).findLast(isTheirs)
  const read = textNamed(list, readUpToId, readUpToTs)
  const isOlder = last && (read ? compareMessages(last, read) < 0 : last.ts < readUpToTs)
  return { isOlder, mark: last && !isOlder && last !== read && { readUpToId: nameOf(last), readUpToTs: last.ts } }
}

/** The user has seen the chat down to that text. What he had missed when he came stays the same. */
export function readSeen(set: SetSession, get: GetSession, peer: string, seen: ChatMessage): void {
  const { jid, messages } = get()
  const list = messages[conversationKey(jid ?? '', peer)] ?? []
  const text = findSameIdentity(list, seen)
  const mark = text && markAt(peer, list, text).mark
  if (!mark) return
  prefs().setReadState(peer, mark)
  follow(set, get, peer)
}

/** The user has read so far on another device. False when it isn't known which text that is. */
export function readTo(set: SetSession, get: GetSession, peer: string, id: string): boolean {
  const { jid, messages } = get()
  const list = messages[conversationKey(jid ?? '', peer)] ?? []
  if (!id) return false
  const meant = findMeant(list, peer, id)
  if (!meant && id === prefs().get(peer).unreadToId) {
    readAll(set, get, peer)
    return true
  }
  // After a crash only the deletion of that text tells that those before it were read.
  const named = meant ?? findMeant(list, peer, nextMark(bareJid(jid), peer, id) ?? '')
  if (!named) return false
  const { isOlder, mark } = markAt(peer, list, named)
  if (isOlder)
    log.debug('msg', 'MDS-отметка старее локальной – игнорируем', {
      peer,
      markTs: named.ts,
      prevTs: prefs().get(peer).readUpToTs,
    })
  else if (mark) {
    forgetLeftOff(peer)
    const visit = visits().get(peer)
    if (visit) visits().set(peer, { ...visit, ...mark })
    prefs().setReadState(peer, mark)
    follow(set, get, peer)
  }
  return Boolean(meant)
}

/** Until the answer is called, the chat's number doesn't rise: its user may be looking at it. */
export function holdNumber(set: SetSession, get: GetSession, peer: string): () => void {
  const held = undecided()
  held.set(peer, (held.get(peer) ?? 0) + 1)
  return () => {
    const others = held.get(peer)! - 1
    if (others > 0) return void held.set(peer, others)
    held.delete(peer)
    follow(set, get, peer)
  }
}
