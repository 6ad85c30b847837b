/* XEP-0402: PEP Native Bookmarks, and the older XEP-0048: Bookmarks in XEP-0049: Private XML Storage */

import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { conditionOf } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { bareJid, isCabinRoom, localPart } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { type Contact, isChat, isRoom } from '@/core/session/contact'
import { contactByJid } from '@/core/session/contactList'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { wait } from '@/core/wait'
import { captureSession } from '@/xmpp/client/captureSession'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { ONE_FRAME_BYTES } from '@/xmpp/client/frameSize'
import { forOwnDevices, publishNode } from '@/xmpp/client/publishNode'
import { connectedClient, getXmpp } from '@/xmpp/client/sessionRuntime'
import { whileConnected } from '@/xmpp/client/whileConnected'
import { joinMuc, leaveMuc } from '@/xmpp/rooms/joinRoom'
import { isLasting, mucRoomExists } from '@/xmpp/rooms/lastingRooms'
import { kindOfBookmarked } from '@/xmpp/rooms/madeChannels'
import { nickFromJid } from '@/xmpp/rooms/roomJid'
import { isNameAlone, keepNames } from '@/xmpp/roster/keptNames'

interface Bookmark {
  jid: string
  name: string
  autojoin: boolean
  nick: string
}

const REPEAT_MS = 30_000

async function request(type: 'get' | 'set', prefix: string, child: Element): Promise<Element | undefined> {
  const client = connectedClient()
  const answer = client.iqCaller.request(xml('iq', { type, id: makeId(prefix) }, child))
  return whileConnected(client, answer, 'Not connected') // the next write waits for this one
}

const storageQuery = (...entries: Element[]) =>
  xml('query', { xmlns: NS.PRIVATE }, xml('storage', { xmlns: NS.BOOKMARKS }, ...entries))

/**
 * The storage is written as a whole. With 200 groups and three cabins a week it outgrows one frame after two years, and
 * writing it could cost the connection: then single bookmarks are written where servers keep both forms as one.
 */
const fitsIntoFrame = (storage: Element): boolean =>
  new TextEncoder().encode(storage.toString()).length < ONE_FRAME_BYTES - 1000

/** Everything in the private XML storage, unchanged. */
async function readStorage(prefix: string): Promise<Element[]> {
  const answer = await request('get', prefix, storageQuery())
  return answer?.getChild('query', NS.PRIVATE)?.getChild('storage', NS.BOOKMARKS)?.getChildElements() ?? []
}

function toBookmark(jid: string, conference: Element, nick?: string): Bookmark {
  const { name, autojoin } = conference.attrs
  return {
    jid: bareJid(jid),
    name: name || localPart(jid) || jid,
    autojoin: autojoin !== 'false' && autojoin !== '0',
    nick: conference.getChildText('nick') || nick || nickFromJid(),
  }
}

/** Whether the server answered, even if only that it stores none. */
async function loadPrivate(bookmarks: Map<string, Bookmark>): Promise<boolean> {
  try {
    const conferences = (await readStorage('bm')).filter((entry) => entry.name === 'conference' && entry.attrs.jid)
    log.info('room', 'bookmarks', { count: conferences.length })
    for (const conference of conferences) {
      const bookmark = toBookmark(conference.attrs.jid!, conference)
      bookmarks.set(bookmark.jid, bookmark)
    }
    return true
  } catch (error) {
    log.warn('room', 'bookmarks load failed (ok if unsupported)', { error })
    return conditionOf(error) !== ''
  }
}

async function loadPublished(bookmarks: Map<string, Bookmark>): Promise<boolean> {
  try {
    const query = xml('pubsub', { xmlns: NS.PUBSUB }, xml('items', { node: NS.BOOKMARKS2 }))
    const answer = await request('get', 'bm2', query)
    const items = answer?.getChild('pubsub', NS.PUBSUB)?.getChild('items')?.getChildren('item') ?? []
    log.info('room', 'bookmarks2', { count: items.length })
    for (const item of items) {
      const conference = item.getChild('conference')
      const jid = bareJid(item.attrs.id)
      if (jid && conference) bookmarks.set(jid, toBookmark(jid, conference, bookmarks.get(jid)?.nick))
    }
    return true
  } catch (error) {
    log.info('room', 'новых закладок нет (это нормально)', { error: error instanceof Error ? error.message : error })
    return conditionOf(error) !== ''
  }
}

/** The connection whose bookmarks were read. Changes that the server reports before are in that list. */
let listedFor: XmppClient | null = null

/**
 * Whose bookmark was removed over the connection. A list that was asked for before may still have them, and so may an
 * entry that had begun.
 */
let removed: { over: XmppClient | null; rooms: Set<string> } = { over: null, rooms: new Set() }
function removedRooms(): Set<string> {
  if (removed.over !== getXmpp()) removed = { over: getXmpp(), rooms: new Set() }
  return removed.rooms
}

/**
 * Lists all rooms in one step: each change sorts the whole list of chats, and thousands of them would block the start.
 */
function listRooms(bookmarks: readonly Bookmark[]): void {
  const { contacts, setContacts } = useSession.getState()
  // A room that is only known from stored or queued messages has neither its name nor a nick yet.
  const untold = bookmarks.filter(({ jid }) => !contactByJid(contacts, jid)?.mucNick)
  if (untold.length > 0)
    setContacts(untold.map(({ jid, name, nick }) => ({ jid, name, kind: kindOfBookmarked(jid), mucNick: nick })))
}

/** With more groups than that, the rest are joined one by one: a message would wait behind all their requests. */
const ENTERED_AT_ONCE = 50
const ENTRY_MS = 100
/** By `performance.now()`. */
let lastEntry = -Infinity

/** Joins a room if its bookmark says so. */
async function enterBookmarked({ jid, autojoin, nick }: Bookmark): Promise<void> {
  if (!autojoin || isCabinRoom(jid)) return
  const { sameConnection } = captureSession()
  const now = performance.now()
  lastEntry = Math.max(lastEntry, now - ENTERED_AT_ONCE * ENTRY_MS) + ENTRY_MS
  if (lastEntry > now) await wait(lastEntry - now)
  if (!sameConnection() || !contactOf(jid)) return
  if (!removedRooms().has(jid))
    await joinMuc(jid, { nick }).catch((error: unknown) => log.warn('room', 'autojoin failed', { jid, error }))
  const contact = sameConnection() && contactOf(jid)
  if (contact && !contact.mucAbsence && removedRooms().has(jid)) noteLeft(jid)
}

/** Another device has left the group. Its chat must say so, or what is written there waits for ever. */
function noteLeft(room: string): void {
  const hasEnded = useChatPrefs.getState().get(room).ended
  useSession.getState().setMucAbsence(room, hasEnded ? 'ended' : 'gone')
  if (hasEnded) return
  leaveMuc(room).catch(() => {}) // after a short break it still counts this device in
  if (isLasting(room)) void noteMissing(room)
}

async function noteMissing(room: string): Promise<void> {
  const { sameConnection } = captureSession()
  const isMissing = (await mucRoomExists(room)) === false
  if (isMissing && sameConnection() && contactOf(room)?.mucAbsence === 'gone')
    useSession.getState().setMucAbsence(room, 'missing')
}

/** Lists the account's rooms and joins those whose bookmark says so. */
export async function loadBookmarksAndJoin(stillWanted: () => boolean = () => true): Promise<void> {
  const { client, sameConnection } = captureSession()
  const isWanted = () => sameConnection() && stillWanted()
  const bookmarks = new Map<string, Bookmark>()
  let answered = true
  for (const load of [loadPrivate, loadPublished]) {
    answered = (await load(bookmarks)) && answered
    if (!isWanted()) return
  }
  for (const room of removedRooms()) bookmarks.delete(room)
  const isRepeat = listedFor === client
  if (!isRepeat) lastEntry = -Infinity
  listedFor = client
  // The first time also rooms that are joined already: a call joins before the keys can decrypt what was missed.
  const isDue = ({ jid }: Bookmark) => !isRepeat || !contactOf(jid)?.mucJoined
  // In parallel: a group on a server that doesn't answer holds up no other.
  const due = [...bookmarks.values()].filter(isDue)
  listRooms(due)
  await Promise.all(due.map(enterBookmarked))
  if (!isWanted()) return
  const isLeft = (contact: Contact) => isRoom(contact) && isChat(contact) && !contact.mucJoined && !contact.mucAbsence
  const { contacts, unlistRoom } = useSession.getState()
  if (answered)
    for (const contact of contacts.filter(isLeft))
      (!bookmarks.has(contact.jid) && isNameAlone(contact) ? unlistRoom : noteLeft)(contact.jid)
  else setTimeout(() => isWanted() && void loadBookmarksAndJoin(stillWanted), REPEAT_MS)
  keepNames('groups')
  const joined = [...bookmarks.values()].filter(({ autojoin }) => autojoin).length
  log.info('room', 'комнаты из закладок', { всего: bookmarks.size, сАвтозаходом: joined })
}

/**
 * Follows another device of the account into a room, and out of a group. Never takes the event: the list of cabins reads
 * it as well.
 */
export function followBookmarks(message: Element): false {
  const { jid: own } = useSession.getState()
  const { from } = message.attrs
  const items = message.getChild('event', `${NS.PUBSUB}#event`)?.getChild('items')
  const isOurs = !from || bareJid(from) === bareJid(own)
  if (items?.attrs.node !== NS.BOOKMARKS2 || !isOurs) return false
  for (const { attrs } of items.getChildren('retract')) removedRooms().add(bareJid(attrs.id))
  for (const { attrs } of items.getChildren('item')) removedRooms().delete(bareJid(attrs.id))
  if (!listedFor || listedFor !== getXmpp()) return false
  for (const item of items.getChildren('item')) {
    const conference = item.getChild('conference')
    const room = bareJid(item.attrs.id)
    if (!room || !conference || contactOf(room)?.mucJoined) continue
    const bookmark = toBookmark(room, conference)
    listRooms([bookmark])
    void enterBookmarked(bookmark).then(() => keepNames('groups'))
  }
  for (const { attrs } of items.getChildren('retract'))
    if (contactOf(attrs.id ?? '')?.mucJoined && !isCabinRoom(attrs.id)) noteLeft(bareJid(attrs.id))
  return false
}

/** Each write reads the whole list first: two at once would lose one. */
let writes: Promise<unknown> = Promise.resolve()

function queued(write: () => Promise<void>): Promise<void> {
  const done = writes.then(write, write)
  writes = done.catch(() => {})
  return done
}

const isEntryOf = (room: string) => (entry: Element) => entry.name === 'conference' && bareJid(entry.attrs.jid) === room

/** Other programs store passwords and addresses here: what isn't ours is written back as it was read. */
function asRead(entry: Element): Element {
  if (entry.name === 'conference') entry.attrs.autojoin ??= 'true'
  return entry
}

async function publishBookmark(room: string, content: Element): Promise<void> {
  const client = connectedClient()
  const item = { node: NS.BOOKMARKS2, itemId: room, content, options: forOwnDevices('max'), idPrefix: 'bmp' }
  await whileConnected(client, publishNode(client, item), 'Not connected')
}

/**
 * Adds a single bookmark, and answers whether the storage has it too. Where servers keep both forms as one, writing the
 * storage writes each of its rooms anew: with hundreds of them nobody else is served for seconds.
 */
async function isInBothForms(room: string, content: Element): Promise<boolean> {
  try {
    await publishBookmark(room, content)
    return (await readStorage('bmg')).some(isEntryOf(room))
  } catch (error) {
    if (!conditionOf(error)) throw error
    return false
  }
}

async function writeBookmark(room: string, name: string, autojoin: boolean, keepExisting: boolean): Promise<void> {
  let entries: Element[]
  try {
    entries = await readStorage('bmg')
  } catch (error) {
    const cond = conditionOf(error)
    if (cond !== 'item-not-found') {
      log.warn('room', 'bookmarks read failed, not writing', { room, cond })
      throw error
    }
    entries = []
  }
  const old = entries.find(isEntryOf(room))
  const nick = nickFromJid()
  if (old && keepExisting) return
  if (old?.attrs.name === name && old.attrs.autojoin === String(autojoin) && old.getChildText('nick') === nick) return
  const extras = old?.getChildElements().filter((child) => child.name !== 'nick') ?? []
  const entry = xml('conference', { jid: room, name, autojoin: String(autojoin) }, xml('nick', {}, nick), ...extras)
  const others = entries.filter((other) => other !== old).map(asRead)
  const storage = storageQuery(...others, entry)
  const attrs = { xmlns: NS.BOOKMARKS2, name, autojoin: String(autojoin) }
  const single = xml('conference', attrs, xml('nick', {}, nick), ...extras)
  if (!fitsIntoFrame(storage)) await publishBookmark(room, single)
  else if (old || !(await isInBothForms(room, single))) await request('set', 'bms', storage)
  keepNames('groups')
  log.info('room', 'bookmark saved', { room, name })
}

export const upsertBookmark = (room: string, name: string, autojoin: boolean): Promise<void> =>
  queued(() => writeBookmark(bareJid(room), name, autojoin, false))

export const addBookmarkIfMissing = (room: string, name: string, autojoin: boolean): Promise<void> =>
  queued(() => writeBookmark(bareJid(room), name, autojoin, true))

/** Joins a listed room again and bookmarks it: another device may have removed the bookmark. */
export async function enterAgain({ jid, name, mucNick }: Contact): Promise<void> {
  await joinMuc(jid, { nick: mucNick })
  if (!contactOf(jid)?.mucJoined) return
  await addBookmarkIfMissing(jid, name, true).catch((error: unknown) =>
    log.warn('room', 'bookmark save failed', { jid, error }),
  )
}

async function forgetBookmark(room: string): Promise<void> {
  const retract = xml('retract', { node: NS.BOOKMARKS2, notify: 'true' }, xml('item', { id: room }))
  await request('set', 'bmr', xml('pubsub', { xmlns: NS.PUBSUB }, retract)).catch((error: unknown) => {
    if (!conditionOf(error)) throw error // an error reply only says that it isn't there
  })
  try {
    const entries = await readStorage('bmg')
    const others = entries.filter((entry) => !isEntryOf(room)(entry))
    const storage = storageQuery(...others.map(asRead))
    if (others.length < entries.length && fitsIntoFrame(storage)) await request('set', 'bms', storage)
  } catch (error) {
    const cond = conditionOf(error)
    if (cond !== 'item-not-found') log.warn('room', 'bookmark remove failed', { room, cond })
    if (!cond) throw error
  }
  keepNames('groups')
  log.info('room', 'bookmark removed', { room })
}

/** Rejects when the server didn't answer: with the next connection the room would be back. */
export const removeBookmark = (room: string): Promise<void> => queued(() => forgetBookmark(bareJid(room)))
