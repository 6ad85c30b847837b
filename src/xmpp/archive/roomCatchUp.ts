import type { Element } from '@xmpp/client-core'
import { perAccount } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { elText } from '@/core/elements'
import { conditionOf } from '@/core/errorText'
import { bareJid, isCabinRoom, jidResource } from '@/core/jid'
import { keepItem, keepItemAnyway } from '@/core/keptStorage'
import { log } from '@/core/log/logger'
import { type ArchiveClock, createArchiveClock } from '@/core/places/archiveClock'
import { isAnyOpeningAbove, placeByTime } from '@/core/places/messagePlaces'
import { isOmemoMessage } from '@/core/protocol/omemoElements'
import { beforeNow, serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIds } from '@/core/session/messageIndex'
import { placeOf } from '@/core/session/messageOrder'
import { assignedId, findReplayed } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { readItem, writeItem } from '@/core/storedItem'
import { messagesWith } from '@/core/session/storedMessages'
import { queryArchive } from '@/xmpp/archive/archiveQuery'
import { fetchMamHistory, type HistoryPage } from '@/xmpp/archive/chatHistoryPages'
import { closeGap, notePageAbove } from '@/xmpp/archive/historyGaps'
import { sendLostInRoom } from '@/xmpp/archive/lostTexts'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { flushLocalHistoryNow } from '@/xmpp/history/localHistory'
import { encryption } from '@/xmpp/ports'
import { getDelayStamp, messageStableId, stanzaIdsOf } from '@/xmpp/receiving/messageElement'
import { groupAuthorOf } from '@/xmpp/rooms/groupAuthor'
import { isMucSendReady } from '@/xmpp/rooms/roomState'

/**
 * Page limit for a room of which nothing is here. A gap has none, however long it is: scrolling up wouldn't fill one
 * that is left in the middle.
 */
const FIRST_PAGES = 25
/** Some 40 texts with their read marks. Behind a longer gap it is worth asking whether the archive still has its end. */
const LONG_GAP_PAGES = 5
const SAVE_DELAY_MS = 10_000

/** Key of a room's sync point: the archive id up to which this device has everything. */
const storageKey = (room: string) => `tremzorchat-room-sync:${bareJid(useSession.getState().jid)}:${room}`

/** Sync points that aren't saved yet, by storage key. */
const unsaved = new Map<string, string>()
let saveTimer: ReturnType<typeof setTimeout> | undefined

const newestKnown = (room: string) => unsaved.get(storageKey(room)) ?? readItem(storageKey(room))

function setNewestKnown(room: string, archiveId: string): void {
  unsaved.set(storageKey(room), archiveId)
  saveTimer ??= setTimeout(() => void saveNewestKnown(), SAVE_DELAY_MS)
}

/** Messages before a sync point aren't read again: the shell must store them first, or a crash would leave a gap. */
async function saveNewestKnown(): Promise<void> {
  saveTimer = undefined
  const saving = [...unsaved]
  if (!(await flushLocalHistoryNow())) return
  for (const [key, archiveId] of saving) {
    if (!writeItem(key, archiveId)) keepItemAnyway(key, archiveId)
    if (unsaved.get(key) === archiveId) unsaved.delete(key)
  }
}

/**
 * Rooms without a gap since they were joined, with the connection for which that holds. Over the next connection, a
 * room goes on sending to the same address before it is joined again, and leaves out what fell between.
 */
const complete = new Map<string, XmppClient | null>()
const isComplete = (room: string) => complete.get(room) === getXmpp()
/** Rooms whose replay has a message by somebody who has left: only their archive names its author. */
const withAbsentAuthors = perAccount(() => new Set<string>())

/** By room: how many messages came while the keys weren't loaded. A catch-up during which one came must be repeated. */
const untried = perAccount(() => new Map<string, number>())

/** Gives messages of the same second times of their own, since some may be read and others not. */
const replayClocks = perAccount(() => new Map<string, ArchiveClock>())

/** By room: the place of the last message that it replayed. */
const replayedTo = perAccount(() => new Map<string, number>())

export function expectRoomHistory(room: string): void {
  replayClocks().set(room, createArchiveClock())
  replayedTo().delete(room)
  withAbsentAuthors().delete(room)
  complete.delete(room)
  const { get, patch } = useChatPrefs.getState()
  const { since, lastTs } = get(room)
  // The past of a room that is new to this device is no news.
  if (since === undefined && lastTs === undefined && !newestKnown(room)) patch(room, { since: beforeNow() })
}

const archiveIdOf = (message: Element) => stanzaIdsOf(message)[0]?.id

/**
 * Handles a room's replay of its last messages after a join: when a known one is among them, nothing is missing. One
 * that is dated ahead proves nothing: the server's clock was put right since, and the room replays by time.
 * Answers the time of a replayed message.
 */
export function noteRoomReplay(message: Element): number | undefined {
  const room = bareJid(message.attrs.from)
  const stamp = getDelayStamp(message, room)
  if (stamp === undefined) return undefined
  const isText = isOmemoMessage(message) || elText(message.getChild('body')) !== ''
  if (isText && !groupAuthorOf(message)) withAbsentAuthors().add(room)
  if (withAbsentAuthors().has(room)) complete.delete(room)
  else if (archiveIdOf(message) === newestKnown(room) && stamp <= serverNow()) complete.set(room, getXmpp())
  return replayClocks().get(room)?.(room, messageStableId(message), stamp) ?? stamp
}

/**
 * The place of a replayed message. The replay has an order of its own, and may contain messages from before one that
 * came before the room was joined.
 */
export function placeOfReplay(message: Element, stamp: number): number {
  const room = bareJid(message.attrs.from)
  const nick = jidResource(message.attrs.from)
  const known = findReplayed(messagesWith(room), room, {
    nick,
    id: messageStableId(message),
    entry: archiveIdOf(message),
  })
  const place = known ? placeOf(known) : placeByTime(messagesWith(room), stamp, replayedTo().get(room) ?? 0)
  replayedTo().set(room, place)
  return place
}

/** A message in the room couldn't be decrypted and may be later: the sync point stays before it. */
export const noteClosedInRoom = (room: string): void => void complete.delete(room)

export function noteUntriedInRoom(room: string): void {
  untried().set(room, (untried().get(room) ?? 0) + 1)
  noteClosedInRoom(room)
}

/** A room's message was stored in its chat, at that place. */
export function noteRoomMessageKept(message: Element, place: number): void {
  const room = bareJid(message.attrs.from)
  const archiveId = archiveIdOf(message)
  // If the program died now, nobody would read the one above again.
  if (isAnyOpeningAbove(room, place)) return
  if (archiveId && isComplete(room) && encryption.isReady()) setNewestKnown(room, archiveId)
}

/** How far a run got that was interrupted: all is here from its newest entry down to where it would have gone on. */
interface Reached {
  newest: string | undefined
  beforeId: string
  beforePlace: number | undefined
  /** What it has read, by any id. */
  read: ReadonlySet<string>
  untried: number | undefined
}

/** By room. On a slow line that breaks often, no run would ever come to the end of a long gap by itself. */
const reached = perAccount(() => new Map<string, Reached>())

/** Whether a room's archive has lost that entry, as on a server that was set back. */
async function hasLost(client: XmppClient, room: string, archiveId: string): Promise<boolean> {
  try {
    await queryArchive(client, { prefix: 'mamk', room, max: 1, after: archiveId })
    return false
  } catch (error) {
    if (conditionOf(error)) return conditionOf(error) === 'item-not-found'
    throw error
  }
}

/**
 * Reads what a room's replay left out, newest first, until a known message comes. Done at once, since the keys of
 * missed messages are kept only while few others follow. A run that is interrupted doesn't move the sync point, so that
 * the next join closes the whole gap: what came since, and then what that run left.
 */
export async function readMissedRoomMessages(room: string): Promise<void> {
  const client = getXmpp()
  if (!client || !encryption.isReady() || isComplete(room)) return
  const known = newestKnown(room)
  const untriedBefore = untried().get(room)
  let beforeId: string | undefined
  let beforePlace: number | undefined
  let newest: string | undefined
  /** What leaves meanwhile may be missing in the answer. */
  const before = new Set(messagesWith(room).map((message) => assignedId(message, room)))
  const read = new Set<string>()
  /** What the archive had before, and no longer has among the entries that were read. */
  const lost = () => {
    const isLost = (message: ChatMessage) => {
      const entry = assignedId(message, room)
      const isRead = placeOf(message) <= (beforePlace ?? Infinity) || messageIds(message).some((id) => read.has(id))
      return entry !== undefined && before.has(entry) && !isRead
    }
    return messagesWith(room).filter(isLost)
  }
  /** Whether something that the archive told before stands above what was read. */
  const leadsToKnown = ({ messages, added }: HistoryPage) =>
    (messages.length === 0 || added.length > 0) &&
    messagesWith(room).some((message) => placeOf(message) < (beforePlace ?? 0) && assignedId(message, room))
  let isSetBack = false
  const earlier = reached().get(room)
  try {
    for (let pages = 1; ; pages++) {
      const page = await fetchMamHistory(room, { group: true, beforeId, beforePlace, keepCursor: true })
      newest ??= page.lastId
      for (const id of [...page.archiveIds, ...page.messages.flatMap(messageIds)]) read.add(id)
      beforePlace = page.firstPlace ?? beforePlace
      if (known && page.archiveIds.includes(known)) break
      if (known && (page.complete || pages === LONG_GAP_PAGES))
        isSetBack ||= page.complete || (await hasLost(client, room, known))
      if (page.complete || !page.firstId || page.firstId === beforeId) break
      // What was said before the lost day is here already: all would read years of it at once, for nothing.
      if (isSetBack && lost().length > 0) break
      // A known page alone isn't the gap's end: it may be from a run that was cut short.
      if ((!known || isSetBack) && pages >= FIRST_PAGES && !leadsToKnown(page)) break
      notePageAbove(room, page)
      beforeId = page.firstId
      if (earlier?.newest && earlier.untried === untriedBefore && page.archiveIds.includes(earlier.newest)) {
        for (const id of earlier.read) read.add(id)
        ;({ beforeId, beforePlace } = earlier)
      }
      reached().set(room, { newest, beforeId, beforePlace, read, untried: untriedBefore })
    }
  } catch (error) {
    log.info('mam', 'room catch-up ended early', { room, error })
    if (conditionOf(error)) reached().delete(room) // the archive has deleted the rest
    return
  }
  closeGap(room)
  reached().delete(room)
  if (untried().get(room) !== untriedBefore) return
  if (isSetBack) sendLostInRoom(room, lost())
  if (newest) setNewestKnown(room, newest)
  complete.set(room, client)
}

function forgetNewestKnown(room: string): void {
  complete.delete(room)
  reached().delete(room)
  unsaved.delete(storageKey(room))
  keepItem(storageKey(room), null)
}

/** Skips rooms without a gap, unless the keys have changed since they were read. */
export async function readMissedInJoinedRooms({ otherKeys = false } = {}): Promise<void> {
  const joined = useSession.getState().contacts.filter(({ jid }) => isMucSendReady(jid) && !isCabinRoom(jid))
  if (otherKeys) for (const { jid } of joined) forgetNewestKnown(jid)
  await Promise.all(joined.map(({ jid }) => readMissedRoomMessages(jid)))
}
