import { elText } from '@/core/elements'
import { bareJid, isJidShaped, jidResource, sameBareJid } from '@/core/jid'
import { isRecord } from '@/core/json'
import { NS } from '@/core/namespaces'
import {
  CONTROL_NS,
  type ControlEnvelope,
  type ControlKind,
  isAllowedControlChild,
  isControlKind,
  isControlNonce,
} from '@/core/protocol/controlPayload'
import { treeToCallElement } from '@/core/protocol/elementTree'
import { fitsBytes } from '@/core/protocol/recoveryPayload'
import { isAboutNow, serverNow } from '@/core/serverTime'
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
import { claimNonce } from '@/crypto/control/replayGuard'
import { MAX_ENVELOPE_BYTES } from '@/crypto/control/sealControl'
import { decryptMessage } from '@/crypto/manager/decryptMessage'
import { omemo } from '@/crypto/manager/managerState'
import { refusedAt } from '@/crypto/trust/deviceTrust'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp } from '@/xmpp/client/sessionRuntime'
import type { Closed } from '@/xmpp/ports'
import { isStored } from '@/xmpp/receiving/messageElement'
import { copyAuthor, groupAuthorOf } from '@/xmpp/rooms/groupAuthor'

const MAX_PAYLOAD_LENGTH = 524_288
const CLOCK_TOLERANCE_MS = 5 * 60_000

interface AuthenticControl {
  local: string
  xmpp: XmppClient
  /** By its sender, on the clock of its kind. */
  issuedAt: number
  /** The one that encrypted it. */
  device: number
  /** The account that asks for, or gives, the music of a cabin. */
  handoverPeer?: string
  directHandover: boolean
}

/** Messages that were decrypted here. Nothing else gets into this map. */
const authentic = new WeakMap<Element, AuthenticControl>()

function authenticControl(message: Element): AuthenticControl | undefined {
  const control = authentic.get(message)
  return control && control.local === getLocalJid() && control.xmpp === getXmpp() ? control : undefined
}

/** Whether the message was decrypted under the current login and connection. */
export const isAuthenticatedControl = (message: Element): boolean => authenticControl(message) !== undefined

export const authenticatedHandoverRequester = (message: Element): string | null =>
  authenticControl(message)?.handoverPeer ?? null

export const isDirectHandoverControl = (message: Element): boolean => authenticControl(message)?.directHandover === true

/** How long ago it was sent, in milliseconds: a device that slept hears at once what was said meanwhile. */
export const controlAge = (message: Element): number => serverNow() - (authenticControl(message)?.issuedAt ?? 0)

/** Whether this device said it itself, also before it started anew. Only for what came from the own account. */
export const isSaidHere = (message: Element): boolean => authenticControl(message)?.device === omemo.deviceId

/** What is known about an encrypted message before it is decrypted. */
interface Arrival {
  kind: ControlKind
  type: 'chat' | 'groupchat'
  from: string
  local: string
  account: string
  room: Contact | undefined
  /** The account behind the sender's address. */
  identity: string
  /** Whom another device of this account wrote to, where this is the copy. */
  sentTo?: string
  storedAt?: number
}

/** It wasn't even decrypted. */
export class ClosedControl extends Error {
  readonly why: Closed['why']
  constructor({ why }: Closed) {
    super('Control authentication failed')
    this.why = why
  }
}

function demand(holds: unknown, refusal: string): asserts holds {
  if (!holds) throw new Error(refusal)
}

/**
 * Decrypts a control message: answers it with the feature's element in place of the encrypted one, or null for the echo
 * of one's own group message. Throws for everything that isn't authentic, with an English text for the log. `storedAt`:
 * when the archive got it that it comes from. There it may be read several times.
 */
export async function openControl(message: Element, storedAt?: number): Promise<Element | null> {
  const local = getLocalJid()
  const xmpp = getXmpp()
  const { from, type } = message.attrs
  const kind = message.getChild('control', CONTROL_NS)?.attrs.kind
  const encrypted = message.getChild('encrypted', NS.OMEMO)
  const payload = encrypted?.getChild('payload')
  demand(
    local &&
      xmpp &&
      encrypted &&
      payload &&
      elText(payload).length <= MAX_PAYLOAD_LENGTH &&
      isJidShaped(from) &&
      (type === 'chat' || type === 'groupchat') &&
      isControlKind(kind),
    'Invalid encrypted control',
  )
  const isCurrent = () => getLocalJid() === local && getXmpp() === xmpp
  const account = bareJid(local)
  const room = roomOf(from)
  const reacts = kind === 'reactions'
  demand(type === 'chat' || room || reacts, 'Unknown control room') // an open group is read before the list of groups
  // Whoever may write in a group may react there, also when he has left since.
  const identity = reacts && type === 'groupchat' ? groupAuthorOf(message) : identityOf(account, from, room)
  demand(identity, 'Unknown control identity')
  const device = Number(encrypted.getChild('header')?.attrs.sid)
  // Only reactions are also meant for the sender's other devices, and for this one once it has forgotten them.
  const ownOnAll = reacts && identity === account && (device !== omemo.deviceId || storedAt !== undefined)
  if (room && from === ownAddressIn(room) && identity === account && !ownOnAll) return null

  // A private message in a room is encrypted between the two accounts, not for the room.
  const direct = room && type === 'chat'
  const sealed = direct ? xml('message', { ...message.attrs, from: identity, to: local }, encrypted) : message
  // The ratchet detects replays. A check of the time alone could be fooled by a server that lies about the hour.
  const isKept = reacts ? isStored(message) : isKeptControl(kind, identity, message.attrs.to || account)
  const readOnce = storedAt === undefined && !isKept
  const archived = storedAt !== undefined && { occasion: 'past' as const, stamp: storedAt }
  const answer = await decryptMessage(sealed, { readOnce, passing: passingOf(kind), ...archived })
  if (answer.is === 'closed') throw new ClosedControl(answer)
  demand(
    isCurrent() && answer.is === 'text' && fitsBytes(answer.text, MAX_ENVELOPE_BYTES),
    'Control authentication failed',
  )
  const refused = refusedAt(identity, device)
  const isOlder = reacts && storedAt !== undefined && storedAt < (refused ?? 0)
  demand(refused === undefined || isOlder, 'Control of a refused device')
  const envelope: unknown = JSON.parse(answer.text)
  demand(isRecord(envelope), 'Invalid encrypted control')

  const sentTo = ownOnAll && !room ? bareJid(message.attrs.to) || account : undefined
  const arrival: Arrival = { kind, type, from, local, account, room, identity, sentTo, storedAt }
  const claimed = envelope as Partial<Record<keyof ControlEnvelope, unknown>>
  const handedOver = claimed.cabin === undefined ? undefined : checkHandover(claimed, arrival)
  checkContext(claimed, arrival, handedOver !== undefined)
  const child = treeToCallElement(claimed.child)
  demand(
    isAllowedControlChild(kind, child) && (!handedOver || isHandoverControl(child)) && !hasPlainControl(message),
    'Control kind does not match',
  )
  const isNew = storedAt !== undefined || claimNonce(account, kind, identity, claimed.nonce as string)
  demand(isNew, 'Control replay rejected')

  const route = handedOver ?? (!room && isDeviceControl(kind) ? (claimed.senderRoute as string) : from)
  const opened = xml('message', { ...message.attrs, from: route }, child)
  if (reacts) copyAuthor(message, opened)
  const isHandover = kind === 'music' && type === 'chat' && (room || handedOver) && isHandoverControl(child)
  authentic.set(opened, {
    local,
    xmpp,
    issuedAt: claimed.issuedAt as number,
    device,
    handoverPeer: isHandover ? identity : undefined,
    directHandover: handedOver !== undefined,
  })
  return opened
}

/** The sender's address in the cabin, when somebody there hands the music directly to this device. */
function checkHandover(
  { cabin, to, senderRoute }: Partial<Record<keyof ControlEnvelope, unknown>>,
  { kind, type, from, local, account, room, identity }: Arrival,
): string {
  const { from: theirs, to: ours } = (cabin ?? {}) as { from?: unknown; to?: unknown }
  const mismatch = 'Control context does not match'
  demand(isJidShaped(theirs) && isJidShaped(ours) && jidResource(theirs) && sameBareJid(theirs, ours), mismatch)
  const here = roomOf(ours)
  demand(
    kind === 'music' &&
      type === 'chat' &&
      !room &&
      to === local &&
      senderRoute === from &&
      here?.mucJoined &&
      ours === ownAddressIn(here) &&
      isDeviceInCabin(theirs, from) &&
      identityOf(account, theirs, here) === identity,
    mismatch,
  )
  return theirs
}

/** What the decrypted envelope says about sender, recipient and kind must match the stanza around it. */
function checkContext(
  {
    v,
    kind,
    sender,
    type,
    recipient,
    to,
    senderRoute,
    issuedAt,
    nonce,
  }: Partial<Record<keyof ControlEnvelope, unknown>>,
  arrival: Arrival,
  handedOver: boolean,
): void {
  const { account, from, identity, room, sentTo = account } = arrival
  const forRoom = arrival.type === 'groupchat'
  const isForUs = () => {
    if (forRoom) return to === bareJid(from)
    if (room) return to === ownAddressIn(room)
    const oneDevice = arrival.kind === 'link' || arrival.kind === 'p2p-file'
    return typeof to === 'string' && bareJid(to) === sentTo && (!jidResource(to) || !oneDevice || to === arrival.local)
  }
  const isFromThere = () => {
    if (forRoom || room || handedOver) return senderRoute === from
    if (!isDeviceControl(arrival.kind)) return senderRoute === identity
    return isJidShaped(senderRoute) && jidResource(senderRoute) !== '' && bareJid(senderRoute) === identity
  }
  demand(
    v === 1 &&
      kind === arrival.kind &&
      sender === identity &&
      type === arrival.type &&
      recipient === (forRoom ? bareJid(from) : sentTo) &&
      isForUs() &&
      isFromThere() &&
      typeof issuedAt === 'number' &&
      isTimely(arrival, issuedAt) &&
      isControlNonce(nonce),
    'Control context does not match',
  )
}

function isTimely({ kind, storedAt }: Arrival, issuedAt: number): boolean {
  const sentAt = storedAt ?? (kind === 'link' ? controlClock(kind) : undefined)
  if (sentAt === undefined) return isAboutNow(issuedAt, CLOCK_TOLERANCE_MS)
  return Math.abs(sentAt - issuedAt) <= CLOCK_TOLERANCE_MS
}

/** A plain element beside the encrypted one could pass for authentic. */
const hasPlainControl = (message: Element): boolean =>
  message.getChildElements().some(({ name }) => name === 'music' || name === 'mute-request' || name.startsWith('geo-'))
