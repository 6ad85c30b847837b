import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid, isCabinRoom, jidResource } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { isRoom, type RoomAbsence } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { cabinPresence } from '@/xmpp/ports'
import { forgetRecipients, isRemoval } from '@/xmpp/rooms/bannedPeople'
import { removeBookmark } from '@/xmpp/rooms/bookmarks'
import { configureNewRoom } from '@/xmpp/rooms/createRoom'
import { destroyRoom, isEmptyOneRemoved, isLasting } from '@/xmpp/rooms/lastingRooms'
import { isLoss, returnWhenLineStands } from '@/xmpp/rooms/lostRooms'
import { noteOccupantId } from '@/xmpp/rooms/groupAuthor'
import { readNickColor } from '@/xmpp/rooms/nickColor'
import { noteMember } from '@/xmpp/rooms/roomMembers'
import {
  type DenialReason,
  forgetMyMucAffiliation,
  mucCreated,
  mucDenied,
  mucDestroyed,
  mucSelfGone,
  noteMucLeft,
  setMyMucAffiliation,
  wasLeaving,
} from '@/xmpp/rooms/roomState'

interface RoomPresence {
  presence: Element
  room: string
  nick: string
  /** The occupant's real address, where the room tells it. */
  realJid: string
  /** All devices of the occupant that the room names, in any order. */
  devices: readonly string[]
  affiliation: string
  codes: ReadonlySet<string>
  self: boolean
  destroyed: boolean
}

const KICK_CODES = ['307', '301', '321', '322']

const ABSENCE_BY_CODE: Record<string, RoomAbsence> = {
  301: 'banned',
  307: 'removed',
  321: 'members-only',
  322: 'members-only',
}
const ABSENCE_BY_ERROR: Record<string, RoomAbsence> = {
  conflict: 'nick-taken',
  gone: 'ended',
  forbidden: 'banned',
  'not-authorized': 'password',
  'registration-required': 'members-only',
}

/**
 * Shows why the user isn't in the room. Cabins show it in their own list; in a room where his nick is taken, he joins
 * under another one.
 */
function noteAbsence(room: string, reason: RoomAbsence | undefined): void {
  if (isCabinRoom(room) && reason && reason !== 'nick-taken') return
  useSession.getState().setMucAbsence(room, reason)
  const ended = reason === 'ended' || undefined
  if (ended || !reason) useChatPrefs.getState().patch(room, { ended })
}

/** A group that was ended, or lost, only answers that it doesn't exist. */
function unknownAbsence(room: string): RoomAbsence {
  if (useChatPrefs.getState().get(room).ended) return 'ended'
  return contactOf(room)?.mucAbsence === 'missing' ? 'missing' : 'gone'
}

function readRoomPresence(presence: Element): RoomPresence | undefined {
  const { from = '' } = presence.attrs
  const room = bareJid(from)
  const x = presence.getChild('x', NS.MUC_USER)
  // Anybody can give his server a name like a group service's. A room that we join is listed before it sends anything.
  if (!from.includes('/') || !isRoom(contactOf(room))) return undefined
  const items = x?.getChildren('item') ?? []
  const [item] = items
  const codes = new Set(x?.getChildren('status').map((status) => status.attrs.code ?? ''))
  return {
    presence,
    room,
    nick: jidResource(from),
    realJid: item?.attrs.jid ?? '',
    devices: items.flatMap(({ attrs }) => attrs.jid ?? []),
    affiliation: item?.attrs.affiliation ?? '',
    codes,
    self: codes.has('110'),
    destroyed: Boolean(x?.getChild('destroy')),
  }
}

/** Coming back into a group that the server no longer has makes it anew, empty. */
function onMadeAgain(room: string): void {
  log.info('room', 'the group is gone – removing the empty one', { room })
  noteMucLeft(room)
  noteAbsence(room, 'missing')
  destroyRoom(room).catch((error: unknown) => log.warn('room', 'empty group not removed', { room, error }))
}

function onAvailable({ presence, room, nick, realJid, affiliation, codes, self }: RoomPresence): void {
  if (self && codes.has('201') && !isCabinRoom(room) && isLasting(room)) return onMadeAgain(room)
  const session = useSession.getState()
  noteOccupantId(presence, realJid)
  session.setMucOccupant(room, nick, true, realJid || undefined)
  if (realJid) noteMember(room, realJid, affiliation)
  cabinPresence.handle(presence)
  if (self) {
    // When another device of the user leaves a moment before this one does, the room tells that this one is still in.
    const isLeaving = wasLeaving(room) && !contactOf(room)?.mucJoined
    if (!isLeaving) noteAbsence(room, undefined)
    setMyMucAffiliation(room, affiliation)
    if (codes.has('201')) {
      if (!isCabinRoom(room)) configureNewRoom(room)
      mucCreated.tell(room)
    }
  }
  const color = readNickColor(presence) ?? undefined // undefined restores the automatic colour
  if (color !== contactOf(room)?.mucOccupantColors?.[nick]) session.setMucOccupantColor(room, nick, color)
}

/**
 * Whether it wasn't this device that left: cabins also report the user's other devices, and replay his own earlier
 * leaving.
 */
function isForeignCabinExit({ presence, room, nick, devices }: RoomPresence): boolean {
  if (presence.getChild('delay', NS.DELAY) || presence.getChild('x', 'jabber:x:delay')) return true
  const localJid = getLocalJid() ?? ''
  if (devices.some(jidResource) && jidResource(localJid)) return !devices.includes(localJid)
  const ownNick = contactOf(room)?.mucNick
  return ownNick !== undefined && ownNick !== nick
}

function onDestroyed(room: string): void {
  const session = useSession.getState()
  noteMucLeft(room)
  session.resetMucLive(room)
  session.setMucMembers(room, [])
  forgetMyMucAffiliation(room)
  log.info('room', 'muc destroyed', { room })
  removeBookmark(room).catch((error: unknown) => log.warn('room', 'bookmark remove on destroy failed', { error }))
  mucDestroyed.tell(room)
}

function onUnavailable(event: RoomPresence): void {
  const { presence, room, nick, realJid, codes, self, destroyed } = event
  if (self && isCabinRoom(room) && isForeignCabinExit(event)) return
  // The room also confirms when the user left by himself, who may have entered again since.
  const wasIn = contactOf(room)?.mucJoined
  if (self && wasLeaving(room) && wasIn) return
  cabinPresence.handle(presence)
  useSession.getState().setMucOccupant(room, nick, false)
  if (!self && realJid && isRemoval(codes)) forgetRecipients(room, [realJid])
  const isLost = isLoss(codes)
  const reason = isLost ? undefined : Object.entries(ABSENCE_BY_CODE).find(([code]) => codes.has(code))?.[1]
  const end = isEmptyOneRemoved(room) ? 'missing' : 'ended'
  if (wasIn && (destroyed || (self && !codes.has('303')))) noteAbsence(room, destroyed ? end : (reason ?? 'gone'))
  if (destroyed) onDestroyed(room)
  else if (self && !codes.has('303')) {
    const kicked = KICK_CODES.some((code) => codes.has(code))
    noteMucLeft(room)
    log.info('room', 'muc self unavailable', { room, codes: [...codes] })
    if (!isLost) mucSelfGone.tell(room, kicked)
    else if (wasIn) returnWhenLineStands(room)
  }
}

function noteMucDenied(room: string, why: DenialReason): void {
  useSession.getState().setMucJoined(room, false)
  log.warn('xmpp', 'muc join denied', { room, why })
  mucDenied.tell(room, why)
}

function onError({ presence, room }: RoomPresence): void {
  cabinPresence.handle(presence)
  noteMucLeft(room)
  const error = presence.getChild('error')
  const condition = error?.getChildElements().find(({ name }) => Object.hasOwn(ABSENCE_BY_ERROR, name))?.name ?? ''
  noteAbsence(room, ABSENCE_BY_ERROR[condition] ?? unknownAbsence(room))
  if (condition === 'gone') onDestroyed(room) // it was destroyed while the user was away
  if (error?.getChild('not-authorized')) noteMucDenied(room, 'pin')
  else if (error?.getChild('registration-required') || error?.getChild('forbidden')) noteMucDenied(room, 'members')
}

/** Takes the presences of rooms; false for those of people. */
export function handleMucPresence(presence: Element): boolean {
  const event = readRoomPresence(presence)
  if (!event) return false
  const { type = 'available' } = presence.attrs
  if (type === 'available') onAvailable(event)
  else if (type === 'unavailable') onUnavailable(event)
  else if (type === 'error') onError(event)
  else cabinPresence.handle(presence)
  return true
}
