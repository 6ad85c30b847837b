import type { Element } from '@xmpp/client-core'
import { perAccount } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { elText } from '@/core/elements'
import { bareJid, isCabinRoom, jidResource } from '@/core/jid'
import { log } from '@/core/log/logger'
import { type ArchiveClock, createArchiveClock } from '@/core/places/archiveClock'
import { placeByTime } from '@/core/places/messagePlaces'
import { isOmemoMessage } from '@/core/protocol/omemoElements'
import type { ChatMessage } from '@/core/session/chatMessage'
import { findSameIdentity } from '@/core/session/messageIndex'
import { placeOf } from '@/core/session/messageOrder'
import { findReplayed } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { fetchMamHistory } from '@/xmpp/archive/chatHistoryPages'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { flushLocalHistoryNow } from '@/xmpp/history/localHistory'
import { countsAsUnread } from '@/xmpp/notify/notificationPolicy'
import { encryption } from '@/xmpp/ports'
import { getDelayStamp, messageStableId, stanzaIdsOf } from '@/xmpp/receiving/messageElement'
import { groupAuthorOf } from '@/xmpp/rooms/groupAuthor'
import { isMucSendReady } from '@/xmpp/rooms/roomState'

/** Of a room that this device has never read. */
const FIRST_PAGES = 25
/** Most of a lively room's archive is read marks, and scrolling up never finds a gap that is left in the middle. */
const PAGES_OF_A_GAP = 500
const SAVE_DELAY_MS = 10_000

/** Where everything up to the newest message of a room is known on this device: that message's id in its archive. */
const storageKey = (room: string) => `tremzorchat-room-sync:${bareJid(useSession.getState().jid)}:${room}`

/** Those that are newer than the stored ones, by storage key. */
const unsaved = new Map<string, string>()
let saveTimer: ReturnType<typeof setTimeout> | undefined

function newestKnown(room: string): string | null {
  try {
    return unsaved.get(storageKey(room)) ?? localStorage.getItem(storageKey(room))
  } catch {
    return null
  }
}

function setNewestKnown(room: string, archiveId: string): void {
  unsaved.set(storageKey(room), archiveId)
  saveTimer ??= setTimeout(() => void saveNewestKnown(), SAVE_DELAY_MS)
}

/** What lies before them isn't read again: the shell must have it first, or a crash would leave a gap. */
async function saveNewestKnown(): Promise<void> {
  saveTimer = undefined
  const saving = [...unsaved]
  if (!(await flushLocalHistoryNow())) return
  try {
    for (const [key, archiveId] of saving) {
      localStorage.setItem(key, archiveId)
      if (unsaved.get(key) === archiveId) unsaved.delete(key)
    }
  } catch {
    // the next start reads a little more again
  }
}

/**
 * Rooms that miss nothing since they were joined, with the connection for which that holds. A room goes on sending to
 * the same address over the next one, before it is joined there, and leaves out what fell between the two.
 */
const complete = new Map<string, XmppClient | null>()
const isComplete = (room: string) => complete.get(room) === getXmpp()
/** Rooms that replayed a text of somebody who has left: only their archive says whose it is. */
const withAbsentAuthors = perAccount(() => new Set<string>())

/** By room, how many of its texts came while the keys weren't there. A run that one of them fell into proves nothing. */
const untried = perAccount(() => new Map<string, number>())

/** The newest activity known of a room before it was joined: everything up to there has been counted. */
const countedUntil = perAccount(() => new Map<string, number>())

/** Of one second's texts some may be read and others not: they need times of their own. */
const replayClocks = perAccount(() => new Map<string, ArchiveClock>())

/** By room, where the last text stands that it replayed. */
const replayedTo = perAccount(() => new Map<string, number>())

export function expectRoomHistory(room: string): void {
  replayClocks().set(room, createArchiveClock())
  replayedTo().delete(room)
  withAbsentAuthors().delete(room)
  const gapWasClosed = complete.delete(room)
  if (gapWasClosed || !countedUntil().has(room)) countedUntil().set(room, useChatPrefs.getState().get(room).lastTs ?? 0)
}

/** Whether a text that a room or its archive tells again is news to the user. */
export const isMissedInRoom = (room: string, message: ChatMessage): boolean =>
  message.ts > (countedUntil().get(room) ?? 0) && countsAsUnread(message, useChatPrefs.getState().get(room))

const archiveIdOf = (message: Element) => stanzaIdsOf(message)[0]?.id

/**
 * A room replays its last messages to whoever joins. Nothing is missing when a known one is among them. Answers the
 * time of a replayed message.
 */
export function noteRoomReplay(message: Element): number | undefined {
  const room = bareJid(message.attrs.from)
  const stamp = getDelayStamp(message, room)
  if (stamp === undefined) return undefined
  const isText = isOmemoMessage(message) || elText(message.getChild('body')) !== ''
  if (isText && !groupAuthorOf(message)) withAbsentAuthors().add(room)
  if (withAbsentAuthors().has(room)) complete.delete(room)
  else if (archiveIdOf(message) === newestKnown(room)) complete.set(room, getXmpp())
  return replayClocks().get(room)?.(room, messageStableId(message), stamp) ?? stamp
}

/** A replay has an order of its own, and can tell of texts above one that came before the room was joined. */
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

/** A text of the room stayed locked and may open later: the newest known one stays before it. */
export const noteLockedInRoom = (room: string): void => void complete.delete(room)

export function noteUntriedInRoom(room: string): void {
  untried().set(room, (untried().get(room) ?? 0) + 1)
  noteLockedInRoom(room)
}

/** A message of a room is in its chat now. */
export function noteRoomMessageKept(message: Element): void {
  const room = bareJid(message.attrs.from)
  const archiveId = archiveIdOf(message)
  if (archiveId && isComplete(room) && encryption.isReady()) setNewestKnown(room, archiveId)
}

/**
 * Reads what a room's own replay of its last messages left out, newest first, until the newest known one comes up.
 * At once, since the keys of texts missed here are kept only while few follow them. A run that is cut off leaves the
 * newest known one where it was, so that the next join closes the whole gap.
 */
export async function readMissedRoomMessages(room: string): Promise<void> {
  if (!encryption.isReady() || isComplete(room)) return
  const client = getXmpp()
  const known = newestKnown(room)
  const untriedBefore = untried().get(room)
  // The past of a room that is new here is no news. A short visit may have ended before its newest id was stored.
  const wasHere = Boolean(known ?? countedUntil().get(room))
  let beforeId: string | undefined
  let beforePlace: number | undefined
  let newest: string | undefined
  try {
    for (let pages = 0; pages < (known ? PAGES_OF_A_GAP : FIRST_PAGES); pages++) {
      const page = await fetchMamHistory(room, { group: true, beforeId, beforePlace, keepCursor: true })
      newest ??= page.lastId
      const isGone = (message: ChatMessage) => findSameIdentity(messagesWith(room), message)?.retracted
      for (const message of page.added)
        if (wasHere && isMissedInRoom(room, message) && !isGone(message)) useSession.getState().incrementUnread(room)
      beforeId = page.firstId
      beforePlace = page.firstPlace
      if (page.complete || !beforeId || (known && page.archiveIds.includes(known))) break
    }
  } catch (error) {
    log.info('mam', 'room catch-up ended early', { room, error })
    return
  }
  if (untried().get(room) !== untriedBefore) return
  if (newest) setNewestKnown(room, newest)
  complete.set(room, client)
}

function forgetNewestKnown(room: string): void {
  complete.delete(room)
  unsaved.delete(storageKey(room))
  try {
    localStorage.removeItem(storageKey(room))
  } catch {
    // nothing is stored then
  }
}

/** Rooms that miss nothing aren't asked, unless the keys are others than those with which they were read. */
export async function readMissedInJoinedRooms({ otherKeys = false } = {}): Promise<void> {
  const joined = useSession.getState().contacts.filter(({ jid }) => isMucSendReady(jid) && !isCabinRoom(jid))
  if (otherKeys) for (const { jid } of joined) forgetNewestKnown(jid)
  await Promise.all(joined.map(({ jid }) => readMissedRoomMessages(jid)))
}
