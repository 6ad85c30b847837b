import { bareJid, isJidShaped, jidResource } from '@/core/jid'
import { NS } from '@/core/namespaces'
import {
  CONTROL_NS,
  type ControlEnvelope,
  type ControlKind,
  isAllowedControlChild,
} from '@/core/protocol/controlPayload'
import { callElementToTree } from '@/core/protocol/elementTree'
import { fitsBytes } from '@/core/protocol/recoveryPayload'
import type { Contact } from '@/core/session/contact'
import {
  controlClock,
  identityOf,
  isDeviceControl,
  isDeviceInCabin,
  isHandoverControl,
  isKeptControl,
  ownAddressIn,
  passingOf,
  roomOf,
} from '@/crypto/control/controlParties'
import { encryptMessage } from '@/crypto/manager/encryptMessage'
import type { EncryptOptions } from '@/xmpp/ports'
import { isConfirmedRoomRecipient } from '@/crypto/trust/roomRecipients'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'
import { ControlNotSealed, type EncryptFailReason } from '@/xmpp/ports'
import { roomReaders } from '@/xmpp/sending/roomReaders'

export const MAX_ENVELOPE_BYTES = 262_144

/**
 * Encrypts a feature's element and answers what to put into the stanza. Throws with a text for the user; nothing is
 * ever sent unencrypted instead. The answer is empty for music in a room where nobody can hear it. `cabinPeer`: the
 * recipient's address in the cabin, when music is handed over directly to its device.
 */
export async function sealControl(
  kind: ControlKind,
  to: string,
  type: 'chat' | 'groupchat',
  child: Element,
  cabinPeer?: string,
): Promise<Element[]> {
  const local = getLocalJid()
  const xmpp = getXmpp()
  if (!local || !xmpp || !isJidShaped(to) || !isAllowedControlChild(kind, child))
    throw new Error('Не удалось защитить действие')
  const account = bareJid(local)
  const room = roomOf(to)
  if (type === 'groupchat' && (!room || to !== bareJid(to))) throw new Error('Не удалось проверить каюту')

  const address =
    cabinPeer === undefined ? undefined : addressForHandover(account, { kind, to, type, child, room, cabinPeer })
  const senderRoute = room ? ownAddressIn(room) : address || isDeviceControl(kind) ? local : account
  if (!senderRoute) throw new Error('Проверяем участников каюты')
  const recipient = type === 'groupchat' ? bareJid(to) : identityOf(account, to, room)
  if (!isJidShaped(recipient)) throw new Error('Не удалось проверить получателя')
  const readersOf = kind === 'music' ? listenersIn : membersOf
  const people = room && type === 'groupchat' ? readersOf(account, room) : undefined
  const isConcert = kind === 'music' && people !== undefined
  if (isConcert && people.awayMembers.length === 0) return []

  const envelope: ControlEnvelope = {
    v: 1,
    kind,
    sender: account,
    senderRoute,
    recipient,
    to,
    type,
    ...(address && cabinPeer && { cabin: { from: address, to: cabinPeer } }),
    issuedAt: controlClock(kind),
    nonce: crypto.randomUUID(),
    child: callElementToTree(child),
  }
  const text = JSON.stringify(envelope)
  if (!fitsBytes(text, MAX_ENVELOPE_BYTES)) throw new Error('Слишком большое защищённое действие')
  // A call only rings on confirmed devices, but an unconfirmed one that calls must get the answer.
  const readers = kind === 'call' && jidResource(to) && child.name !== 'propose' ? 'all' : undefined
  const readOnce = kind !== 'reactions' && !isKeptControl(kind, account, to)
  const sealed = await encryptMessage(recipient, text, { ...people, readOnce, passing: passingOf(kind), readers })
  if (getLocalJid() !== local || getXmpp() !== xmpp) throw new Error('Сеанс сменился')
  if (!sealed.ok && isConcert && UNREACHED.includes(sealed.reason)) return []
  if (!sealed.ok) throw new ControlNotSealed(sealed)
  const encrypted = sealed.elements.find((element) => element.is('encrypted', NS.OMEMO))
  return [encrypted!, xml('control', { xmlns: CONTROL_NS, kind })]
}

interface Handover {
  kind: ControlKind
  to: string
  type: string
  child: Element
  room: Contact | undefined
  cabinPeer: string
}

/** One's own address in the cabin from which music is handed over, once everything about the recipient holds. */
function addressForHandover(account: string, { kind, to, type, child, room, cabinPeer }: Handover): string {
  const cabin = roomOf(cabinPeer)
  const address = cabin?.mucJoined && ownAddressIn(cabin)
  const sound =
    kind === 'music' &&
    type === 'chat' &&
    !room &&
    isHandoverControl(child) &&
    jidResource(cabinPeer) !== '' &&
    jidResource(to) !== '' &&
    isDeviceInCabin(cabinPeer, to) &&
    isConfirmedRoomRecipient(account, bareJid(cabinPeer), bareJid(to))
  if (!address || !sound) throw new Error('Не удалось проверить получателя')
  return address
}

/** Nobody in the room has a device that messages can be encrypted for. */
const UNREACHED: readonly EncryptFailReason[] = ['no_devices', 'no_session']

const unknownPeople = () => new Error('Проверяем участников каюты – повторите действие через несколько секунд')

type Readers = Required<Pick<EncryptOptions, 'members' | 'awayMembers'>>

/** Throws while a room's members aren't all known: somebody would silently miss the action. */
function demandKnownPeople({ mucOccupants = [], mucOccupantJids = {}, mucNick }: Contact): void {
  if (mucOccupants.some((nick) => nick !== mucNick && !Object.hasOwn(mucOccupantJids, nick))) throw unknownPeople()
}

function membersOf(account: string, room: Contact): Readers {
  demandKnownPeople(room)
  const readers = roomReaders(account, room.jid)
  if (readers.members.length + readers.awayMembers.length === 0)
    throw new Error('В каюте ещё нет проверенных получателей')
  return readers
}

/** Music is for whoever is there. One person who can't be reached, or isn't confirmed yet, must not silence the rest. */
function listenersIn(account: string, room: Contact): Readers {
  demandKnownPeople(room)
  const { mucOccupants = [], mucOccupantJids = {}, mucNick = '' } = room
  // A room names the user himself last: before that, the list of people isn't complete.
  if (!mucOccupants.includes(mucNick)) throw unknownPeople()
  const present = new Set(mucOccupants.map((nick) => bareJid(mucOccupantJids[nick])))
  const awayMembers = [...present].filter((jid) => jid !== account && isConfirmedRoomRecipient(account, room.jid, jid))
  return { members: [], awayMembers }
}
