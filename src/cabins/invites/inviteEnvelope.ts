import { withoutMarkPiles } from '@/core/incomingBounds'
import { bareJid, CABIN_ROOM_PREFIX, localPart } from '@/core/jid'
import { parseJson, recordOf } from '@/core/json'
import { NS } from '@/core/namespaces'
import { serverNow } from '@/core/serverTime'
import type { Element } from '@/xmpp/client/createXmppClient'
import { isCircleCabin, mucServiceHost } from '@/xmpp/rooms/roomJid'

/* Loads with the first page: a text that came in waits for its answers. */

export const ROOM_INVITE_PREFIX = `${NS.ROOM_INVITE}\n`
const ROOM_NS = 'urn:tremzor:room:0'
const LONGEST_TEXT = 12_000
const LONGEST_JID = 3071
export const LONGEST_CABIN_NAME = 180
const EARLY_MS = 300_000
const LIFETIME_MS = 7 * 24 * 3_600_000

/** An invitation as it travels inside an encrypted text. */
export interface RoomInviteEnvelope {
  v: 1
  sender: string
  recipient: string
  room: string
  name: string
  issuedAt: number
  nonce: string
  pin?: string
  /** Into the voice of a cabin that the recipient may enter already. */
  call?: true
}

export const isBareJid = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= LONGEST_JID && /^[^\s/@]+@[^\s/@]+$/.test(value)

/** A cabin on the account's own room service. */
export function isGroupCabinJid(room: string): boolean {
  const [local = '', host, ...rest] = room.split('@')
  return rest.length === 0 && host === mucServiceHost().toLowerCase() && /^music-[^\s/]+$/.test(local)
}

const isCabinName = (name: unknown) =>
  typeof name === 'string' && name.trim() !== '' && name.length <= LONGEST_CABIN_NAME

const FIELDS: Record<keyof RoomInviteEnvelope, (value: unknown) => boolean> = {
  v: (value) => value === 1,
  sender: isBareJid,
  recipient: isBareJid,
  room: isBareJid,
  name: isCabinName,
  issuedAt: Number.isFinite,
  nonce: (value) => typeof value === 'string' && /^[0-9a-f-]{32,64}$/i.test(value),
  pin: (value) => value === undefined || (typeof value === 'string' && /^\d{4}$/.test(value)),
  call: (value) => value === undefined || value === true,
}

/** Whole or not at all. */
export function parseRoomInviteEnvelope(text: string): RoomInviteEnvelope | null {
  if (!text.startsWith(ROOM_INVITE_PREFIX) || text.length > LONGEST_TEXT) return null
  const envelope = recordOf(parseJson(text.slice(ROOM_INVITE_PREFIX.length))) as unknown as RoomInviteEnvelope
  const isKnown = Object.keys(envelope).every((field) => Object.hasOwn(FIELDS, field))
  const isSound = Object.entries(FIELDS).every(([field, test]) => test(envelope[field as keyof RoomInviteEnvelope]))
  return isKnown && isSound && !(envelope.call && envelope.pin) ? envelope : null
}

export function encodeRoomInvite(envelope: RoomInviteEnvelope): string {
  const text = ROOM_INVITE_PREFIX + JSON.stringify(envelope)
  if (!parseRoomInviteEnvelope(text)) throw new Error('Invalid encrypted room invitation')
  return text
}

/** What both sides read in the chat. */
export function inviteBodyText(cabinName: string): string {
  const name = cabinName.trim()
  if (!isCabinName(name)) throw new Error('Не удалось прочитать название каюты')
  return `Тре! Жду тебя в каюте «${name}»`
}

const isPossible = (issuedAt: number, now: number) => issuedAt <= now + EARLY_MS

/** Whether it still lets somebody in. */
export const inviteFresh = (issuedAt: number, now: number): boolean =>
  isPossible(issuedAt, now) && now - issuedAt <= LIFETIME_MS

/** Whether it is from and for whom it says. An old one still tells members what their cabin is called. */
const roomInviteMatches = (envelope: RoomInviteEnvelope, from: string, to: string, now: number): boolean =>
  envelope.sender === bareJid(from) &&
  envelope.recipient === bareJid(to) &&
  envelope.sender !== envelope.recipient &&
  isPossible(envelope.issuedAt, now)

const domainOf = (jid: string) => jid.slice(jid.indexOf('@') + 1)
export const isSameDomain = (a: string, b: string): boolean => domainOf(bareJid(a)) === domainOf(bareJid(b))

/** The invitation in an opened text, if it may be shown. */
export function authenticatedRoomInvite(text: string, from: string, to: string): RoomInviteEnvelope | null {
  const envelope = parseRoomInviteEnvelope(text)
  if (!envelope || !roomInviteMatches(envelope, from, to, serverNow())) return null
  const isOurs = isGroupCabinJid(envelope.room) && isSameDomain(from, to)
  if (!isOurs || (!envelope.call && isCircleCabin(envelope.room))) return null
  return { ...envelope, room: bareJid(envelope.room), name: withoutMarkPiles(envelope.name.trim()) }
}

export interface PlainInvite {
  room: string
  name: string
  pin?: string
}

/** An unencrypted invitation: nobody may rely on it. */
export function readRoomInvite(message: Element): PlainInvite | null {
  const invite = message.getChild('room-invite', ROOM_NS) ?? message.getChild('room-invite')
  const room = bareJid(invite?.attrs.room)
  if (!invite || !room) return null
  const { name, pin = '' } = invite.attrs
  return { room, name: withoutMarkPiles(name || localPart(room) || 'Каюта'), ...(/^\d{4}$/.test(pin) && { pin }) }
}

export const isOwnCabin = (room: string): boolean =>
  localPart(room).startsWith(CABIN_ROOM_PREFIX) && isGroupCabinJid(bareJid(room)) && !isCircleCabin(room)
