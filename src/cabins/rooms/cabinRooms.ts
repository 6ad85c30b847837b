import { bareJid, CABIN_ROOM_PREFIX, isCabinRoom, localPart } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { makeId } from '@/core/ids'
import { contactOf } from '@/core/session/contactOf'
import { liveStanzaBufferOf } from '@/xmpp/archive/startupBuffer'
import { xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'
import { joinMuc, leaveMuc } from '@/xmpp/rooms/joinRoom'
import { mucServiceHost } from '@/xmpp/rooms/roomJid'
import { type DenialReason, isMucSendReady, mucDenied } from '@/xmpp/rooms/roomState'

/** What a cabin is called where nobody knows its own name, on the server too. */
export const NAMELESS_CABIN = 'Каюта'

interface CabinInfo {
  jid: string
  name: string
  joined: boolean
  occupants: readonly string[]
  /** The nicks in its voice. */
  inVoice: readonly string[]
}

interface NamedRoom {
  jid: string
  name: string
}

export const musicRoomJidFor = (): string => `${CABIN_ROOM_PREFIX}${crypto.randomUUID()}@${mucServiceHost()}`

const withoutPrefix = (room: string) => localPart(room).replace(new RegExp(`^${CABIN_ROOM_PREFIX}`), '')

/** A name made of the address. */
function prettySlug(jid: string): string {
  const words = withoutPrefix(jid).replace(/[-_]+/g, ' ').trim()
  return words ? words[0]!.toUpperCase() + words.slice(1) : NAMELESS_CABIN
}

const isUuid = (text: string) => /^(?:circle-)?[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/.test(text)
const nameFromJid = (room: string) => (isUuid(withoutPrefix(room)) ? NAMELESS_CABIN : prettySlug(room))

export function roomInfo(jid: string, givenName?: string): CabinInfo {
  const room = bareJid(jid)
  const contact = contactOf(room)
  const known = contact?.name && !contact.name.toLowerCase().startsWith(CABIN_ROOM_PREFIX) ? contact.name : ''
  return {
    jid: room,
    name: givenName || known || nameFromJid(room),
    joined: Boolean(contact?.mucJoined),
    occupants: contact?.mucOccupants ?? [],
    inVoice: [...new Set(contact?.callNicks)],
  }
}

/** The cabins among the contacts. */
export const knownMusicRooms = (): NamedRoom[] =>
  useSession
    .getState()
    .contacts.filter(({ kind }) => kind === 'cabin')
    .map(({ jid }) => ({ jid, name: roomInfo(jid).name }))

/** The cabins that the room service shows to everybody. */
export async function discoverMusicRooms(): Promise<NamedRoom[]> {
  const client = getXmpp()
  if (!client) return []
  const question = xml('query', { xmlns: NS.DISCO_ITEMS })
  try {
    const request = xml('iq', { type: 'get', to: mucServiceHost(), id: makeId('dit') }, question)
    const answer = await client.iqCaller.request(request)
    const list = answer.getChild('query', NS.DISCO_ITEMS) ?? answer.getChild('query')
    const rooms = list?.getChildren('item').filter(({ attrs }) => isCabinRoom(attrs.jid)) ?? []
    return rooms.map(({ attrs }) => {
      const name = attrs.name?.replace(/(?<!\s)\s*\(\d+\)\s*$/, '').trim()
      return { jid: bareJid(attrs.jid), name: name || prettySlug(attrs.jid!) }
    })
  } catch (error) {
    log.warn('music', 'disco#items failed', { error })
    return []
  }
}

export function refusalText(name: string, reason: DenialReason): string {
  const cabin = `В каюту «${name}»`
  return reason === 'pin' ? `${cabin} не пустили – нужен пинкод` : `${cabin} вас не звали`
}

/** The room let us not in, or we left it before it could. */
export class CabinEntryError extends Error {
  /** None when nobody refused. */
  readonly reason?: DenialReason

  constructor(name: string, reason?: DenialReason) {
    super(reason ? refusalText(name, reason) : 'Вход в каюту отменён')
    this.reason = reason
  }
}

/** Enters a cabin; rejects with a `CabinEntryError` when we aren't there afterwards. */
export async function joinMusicRoomMuc(jid: string, pin?: string): Promise<void> {
  const room = bareJid(jid)
  // A join that still runs marks the room as joined before the room has answered.
  if (contactOf(room)?.mucJoined && isMucSendReady(room)) return
  const client = getXmpp()
  await (client && liveStanzaBufferOf(client)) // no archive has what it repeats and the buffer has no room for
  const { name } = roomInfo(room) // whoever hears of a refusal forgets it
  let reason: DenialReason | undefined
  const stopListening = mucDenied.subscribe((denied, why) => {
    if (denied === room) reason = why
  })
  try {
    await joinMuc(room, { password: pin })
  } finally {
    stopListening()
  }
  if (!contactOf(room)?.mucJoined) throw new CabinEntryError(name, reason)
}

export const leaveMusicRoomMuc = (jid: string): Promise<void> => leaveMuc(bareJid(jid))
