import { bareJid, jidResource, sameBareJid } from '@/core/jid'
import type { ControlKind } from '@/core/protocol/controlPayload'
import { serverNow } from '@/core/serverTime'
import { type Contact, isRoom } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { referenceNow } from '@/core/window/referenceClock'
import { isConfirmedRoomRecipient } from '@/crypto/trust/roomRecipients'
import type { Passing } from '@/crypto/worker/protocol'
import type { Element } from '@/xmpp/client/createXmppClient'

/** The room that an address lies in. */
export const roomOf = (jid: string): Contact | undefined =>
  useSession
    .getState()
    .contacts.find((contact) => sameBareJid(contact.jid, jid) && (isRoom(contact) || contact.mucJoined))

/** One's own address in a room; none before it is joined. */
export const ownAddressIn = (room: Contact): string | undefined =>
  room.mucNick ? `${bareJid(room.jid)}/${room.mucNick}` : undefined

/** The account behind an address. For somebody in a room only once the user confirmed that person. */
export function identityOf(account: string, jid: string, room = roomOf(jid)): string | undefined {
  if (!room) return bareJid(jid)
  const person = bareJid(useSession.getState().resolveMucOccupantJid(room.jid, jidResource(jid)))
  return person && isConfirmedRoomRecipient(account, room.jid, person) ? person : undefined
}

/** Kinds that are meant for one device, so the message names it. */
export const isDeviceControl = (kind: ControlKind): boolean => kind === 'call' || kind === 'link' || kind === 'p2p-file'

/** How it passes: places and music come all the time. Of copies, the user's other devices open reactions alone. */
export const passingOf = (kind: ControlKind): Passing =>
  kind === 'geo' || kind === 'music' ? 'often' : kind !== 'reactions'

/** What an own device says of calls to all others: whoever is away reads it in the archive, as often as that is read. */
export const isKeptControl = (kind: ControlKind, from: string, to: string): boolean => kind === 'call' && from === to

/** Paired devices agree on a clock of their own. */
export const controlClock = (kind: ControlKind): number => (kind === 'link' ? referenceNow() : serverNow())

/** Whether a music element hands the music over to somebody. */
export function isHandoverControl(element: Element): boolean {
  const children = element.getChildElements()
  return children.length === 1 && /^handover-(request|answer)$/.test(children[0]!.name)
}

/** Whether somebody in a cabin, by room address, is right now the device with this full address. */
export const isDeviceInCabin = (address: string, fullJid: string | undefined): boolean =>
  fullJid !== undefined &&
  useSession.getState().resolveMucOccupantResource(bareJid(address), jidResource(address)) === fullJid
