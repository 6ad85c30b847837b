import type { Element } from '@xmpp/client-core'
import { perAccount } from '@/core/account/perAccount'
import type { ChatPrefEntry } from '@/core/chatprefs/chatPrefEntry'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { elText } from '@/core/elements'
import { conditionOf } from '@/core/errorText'
import { bareJid, isCabinRoom, jidResource } from '@/core/jid'
import { keepItem, keepItemAnyway } from '@/core/keptStorage'
import { log } from '@/core/log/logger'
import { type ArchiveClock, createArchiveClock } from '@/core/places/archiveClock'
import { isAnyOpeningAbove, placeByTime } from '@/core/places/messagePlaces'
import { areKeysElsewhere } from '@/core/ports'
import { isOmemoMessage } from '@/core/protocol/omemoElements'
import { beforeNow, serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageIds } from '@/core/session/messageIndex'
import { placeOf } from '@/core/session/messageOrder'
import { assignedId, findReplayed } from '@/core/session/sameMessage'
import { contactOf } from '@/core/session/contactOf'
import { noteCaughtUp } from '@/core/session/standing'
import { useSession } from '@/core/session/sessionStore'
import { setFields } from '@/core/setFields'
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

/** So many are read at once where nothing here tells how far to go. Scrolling up brings the rest. */
const FIRST_PAGES = 25
const SAVE_DELAY_MS = 10_000

/** What is known of a room's archive since the program began. */
interface RoomState {
  /**
   * The connection over which nothing is missing since the room was joined. Over the next one, a room goes on sending to
   * the same address before it is joined again, and leaves out what fell between.
   */
  completeOver?: XmppClient | null
  /** Over this one nothing more will come than what is said now, whether that is all or not. */
  toldOver?: XmppClient
  /** Over this one somebody looks at the room, who waits for what he missed. */
  awaitedOver?: XmppClient
  isReading?: boolean
  /** A sync point that isn't saved yet. */
  unsaved?: string
  /** How many messages came while the keys weren't loaded. A run during which one came must be repeated. */
  untried: number
  /** What the room repeats after the last join. */
  replay: Replay
  /** A run that was interrupted. On a slow line that breaks often, none would ever come to the end of a long gap. */
  interrupted?: Run
}

interface Replay {
  /** Gives messages of the same second times of their own, since some may be read and others not. */
  clock: ArchiveClock
  /** The place of the last message. */
  place: number
  /** It has a message by somebody who has left: only the archive names its author. */
  hasAbsentAuthor: boolean
  /** The chat at the join. */
  before: ChatPrefEntry
}

const startReplay = (room: string): Replay => ({
  clock: createArchiveClock(),
  place: 0,
  hasAbsentAuthor: false,
  before: useChatPrefs.getState().get(room),
})

const states = perAccount(() => new Map<string, RoomState>())

function stateOf(room: string): RoomState {
  const state = states().get(room) ?? { untried: 0, replay: startReplay(room) }
  states().set(room, state)
  return state
}

const isComplete = (room: string) => stateOf(room).completeOver === getXmpp()

/** Key of a room's sync point. */
const storageKey = (room: string) => `tremzorchat-room-sync:${bareJid(useSession.getState().jid)}:${room}`

/** Up to this entry of a room's archive this device has everything. */
interface SyncPoint {
  archiveId: string
  /** Where to stop should the archive lose that entry: what was said before is here. Earlier versions kept none. */
  time?: number
}

function newestKnown(room: string): SyncPoint | undefined {
  const [archiveId, time] = (stateOf(room).unsaved ?? readItem(storageKey(room)) ?? '').split(' ')
  return archiveId ? { archiveId, time: Number(time) || undefined } : undefined
}

/** The archive tells whole seconds, and no two clocks agree. */
const CLOCKS_MS = 10_000

let saveTimer: ReturnType<typeof setTimeout> | undefined

/** `saidAt`: by the server's clock; none for a live text. */
function setNewestKnown(room: string, archiveId: string, saidAt = serverNow()): void {
  // A fast server may be put right: what is said then is dated before this.
  const time = Math.min(saidAt, Date.now()) - CLOCKS_MS
  stateOf(room).unsaved = `${archiveId} ${time}`
  saveTimer ??= setTimeout(() => void saveNewestKnown(), SAVE_DELAY_MS)
}

/** Messages before a sync point aren't read again: the shell must store them first, or a crash would leave a gap. */
async function saveNewestKnown(): Promise<void> {
  saveTimer = undefined
  const saving = [...states()].map(([room, state]) => ({ key: storageKey(room), state, point: state.unsaved }))
  if (!(await flushLocalHistoryNow())) return
  for (const { key, state, point } of saving) {
    if (point === undefined) continue
    if (!writeItem(key, point)) keepItemAnyway(key, point)
    if (state.unsaved === point) state.unsaved = undefined
  }
}

export function expectRoomHistory(room: string): void {
  const anew = { completeOver: undefined, toldOver: undefined, awaitedOver: undefined }
  setFields(stateOf(room), { replay: startReplay(room), ...anew })
  const { get, patch } = useChatPrefs.getState()
  const { since, lastTs } = get(room)
  // The past of a room that is new to this device is no news.
  if (since === undefined && lastTs === undefined && !newestKnown(room)) patch(room, { since: beforeNow() })
}

/** So long it may take until a room is joined, on a slow line. */
const JOIN_MS = 30_000

function noteTold(room: string, client: XmppClient): void {
  stateOf(room).toldOver = client
  noteCaughtUp(room)
}

/**
 * Whether the room has yet to tell what was missed. It begins with the newest texts: whoever looks at them hasn't read
 * those that will stand above.
 */
export function isRoomCatchingUp(room: string): boolean {
  const client = getXmpp()
  const state = stateOf(room)
  if (!client || state.toldOver === client || useSession.getState().conn !== 'online') return false
  if (contactOf(room)?.mucAbsence || isCabinRoom(room) || areKeysElsewhere() || !newestKnown(room)) return false
  if (state.awaitedOver !== client) {
    state.awaitedOver = client
    setTimeout(() => !state.isReading && noteTold(room, client), JOIN_MS)
  }
  return true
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
  const state = stateOf(room)
  const { replay } = state
  const isText = isOmemoMessage(message) || elText(message.getChild('body')) !== ''
  if (isText && !groupAuthorOf(message)) replay.hasAbsentAuthor = true
  const known = newestKnown(room)
  if (replay.hasAbsentAuthor) state.completeOver = undefined
  else if (known && archiveIdOf(message) === known.archiveId && stamp <= serverNow()) state.completeOver = getXmpp()
  return replay.clock(room, messageStableId(message), stamp)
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
  const { replay } = stateOf(room)
  replay.place = known ? placeOf(known) : placeByTime(messagesWith(room), stamp, replay.place)
  return replay.place
}

/** Whether a text that the room repeats came after all that was known at the join, in whichever order they are decrypted. */
export function isNewInReplay(room: string, message: ChatMessage): boolean {
  const { lastTs = 0, readUpToTs = 0, readUpToId = '' } = stateOf(room).replay.before
  return !message.mine && message.ts > Math.max(lastTs, readUpToTs) && !messageIds(message).includes(readUpToId)
}

/** A message in the room couldn't be decrypted and may be later: the sync point stays before it. */
export const noteClosedInRoom = (room: string): void => void (stateOf(room).completeOver = undefined)

export function noteUntriedInRoom(room: string): void {
  stateOf(room).untried++
  noteClosedInRoom(room)
}

/** A room's message was stored in its chat, at that place. */
export function noteRoomMessageKept(message: Element, place: number): void {
  const room = bareJid(message.attrs.from)
  const archiveId = archiveIdOf(message)
  // If the program died now, nobody would read the one above again.
  if (isAnyOpeningAbove(room, place)) return
  if (archiveId && isComplete(room) && encryption.isReady())
    setNewestKnown(room, archiveId, getDelayStamp(message, room))
}

/** A reading of a room's archive, newest first: all is here from its newest entry down to where it goes on. */
interface Run {
  newest?: string
  newestTs?: number
  beforeId?: string
  beforePlace?: number
  /** What was read, by any id. */
  read: Set<string>
  pages: number
  /** What came without keys since it began isn't here. */
  untried: number
}

/**
 * What a run does after a page: it goes on to what is known, unless the archive has lost that. Its server was set back,
 * or it keeps a week. `isMoreAhead`: there is something here that the run has yet to come to.
 */
function whatNext(
  { pages, beforeId }: Run,
  page: HistoryPage,
  known: SyncPoint | undefined,
  isMoreAhead: boolean,
): 'older' | 'ask whether it is lost' | 'lost' | 'done' {
  if (known && page.archiveIds.includes(known.archiveId)) return 'done'
  if (page.complete) return known ? 'lost' : 'done'
  if (!page.firstId || page.firstId === beforeId) return 'done'
  // Proves little: it may be from a run that was cut short.
  const isKnownPage = page.messages.length > 0 && page.added.length === 0
  const isFar = known?.time
    ? page.firstTs !== undefined && page.firstTs < known.time
    : pages >= FIRST_PAGES && (isKnownPage || !isMoreAhead)
  if (!isFar) return 'older'
  return known ? 'ask whether it is lost' : 'done'
}

/** Whether a room's archive has lost that entry. */
async function hasLost(client: XmppClient, room: string, archiveId: string): Promise<boolean> {
  try {
    await queryArchive(client, { prefix: 'mamk', room, max: 1, after: archiveId })
    return false
  } catch (error) {
    if (conditionOf(error)) return conditionOf(error) === 'item-not-found'
    throw error
  }
}

/** Reads page by page, newest first, and tells how it ended: not at all once the user has deleted the room. */
async function readDown(
  client: XmppClient,
  room: string,
  run: Run,
  known: SyncPoint | undefined,
  isUnmet: (message: ChatMessage) => boolean,
): Promise<'lost' | 'done' | undefined> {
  const state = stateOf(room)
  const earlier = state.interrupted?.untried === run.untried ? state.interrupted : undefined
  let isKept = false
  for (;;) {
    const { beforeId, beforePlace } = run
    const page = await fetchMamHistory(room, { beforeId, beforePlace, keepCursor: true })
    for (const id of [...page.archiveIds, ...page.messages.flatMap(messageIds)]) run.read.add(id)
    run.pages++
    run.newest ??= page.lastId
    run.newestTs ??= page.lastTs
    run.beforePlace = page.firstPlace ?? beforePlace
    const next = whatNext(run, page, known, messagesWith(room).some(isUnmet))
    if (next === 'lost' || next === 'done') return next
    notePageAbove(room, page)
    run.beforeId = page.firstId
    if (earlier?.newest && page.archiveIds.includes(earlier.newest)) {
      for (const id of earlier.read) run.read.add(id)
      setFields(run, { beforeId: earlier.beforeId, beforePlace: earlier.beforePlace })
    }
    state.interrupted = { ...run }
    if (next === 'older') continue
    isKept ||= !(await hasLost(client, room, known!.archiveId))
    if (!contactOf(room)) return undefined
    if (!isKept) return 'lost'
  }
}

/**
 * Reads what a room's replay left out, newest first, until a known message comes. Done at once, since the keys of
 * missed messages are kept only while few others follow. A run that is interrupted doesn't move the sync point, so that
 * the next join closes the whole gap: what came since, and then what that run left.
 */
export async function readMissedRoomMessages(room: string): Promise<void> {
  const client = getXmpp()
  if (!client || !encryption.isReady()) return
  const state = stateOf(room)
  state.isReading = true
  try {
    if (!isComplete(room)) await readMissed(client, room)
  } finally {
    state.isReading = false
    noteTold(room, client)
  }
}

async function readMissed(client: XmppClient, room: string): Promise<void> {
  const state = stateOf(room)
  const known = newestKnown(room)
  /** What leaves meanwhile may be missing in the answer. */
  const before = new Set(messagesWith(room).map((message) => assignedId(message, room)))
  const run: Run = { read: new Set(), pages: 0, untried: state.untried }
  const isUnmet = (message: ChatMessage) => {
    const entry = assignedId(message, room)
    return entry !== undefined && before.has(entry) && !messageIds(message).some((id) => run.read.has(id))
  }
  const end = await readDown(client, room, run, known, isUnmet).catch((error: unknown) => {
    log.info('mam', 'room catch-up ended early', { room, error })
    if (conditionOf(error)) state.interrupted = undefined // the archive has deleted the rest
  })
  if (!end) return
  closeGap(room)
  state.interrupted = undefined
  if (state.untried !== run.untried) return
  const isLost = (message: ChatMessage) => placeOf(message) > (run.beforePlace ?? Infinity) && isUnmet(message)
  if (end === 'lost') sendLostInRoom(room, messagesWith(room).filter(isLost))
  if (run.newest) setNewestKnown(room, run.newest, run.newestTs)
  if (!known) void saveNewestKnown() // whoever only looks in is gone in a moment
  state.completeOver = client
}

function forgetNewestKnown(room: string): void {
  setFields(stateOf(room), { completeOver: undefined, interrupted: undefined, unsaved: undefined })
  keepItem(storageKey(room), null)
}

/** Skips rooms without a gap, unless the keys have changed since they were read. */
export async function readMissedInJoinedRooms({ otherKeys = false } = {}): Promise<void> {
  const joined = useSession.getState().contacts.filter(({ jid }) => isMucSendReady(jid) && !isCabinRoom(jid))
  if (otherKeys) for (const { jid } of joined) forgetNewestKnown(jid)
  await Promise.all(joined.map(({ jid }) => readMissedRoomMessages(jid)))
}
