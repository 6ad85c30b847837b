/* XEP-0359: Unique and Stable Stanza IDs, XEP-0203: Delayed Delivery */

import type { Element } from '@xmpp/client-core'
import { makeId } from '@/core/ids'
import { bareJid, jidResource } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import type { StanzaId } from '@/core/session/chatMessage'
import { isRoomJid } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'

const CHAT_STATES = ['composing', 'paused', 'active', 'inactive', 'gone'] as const
export type ChatState = (typeof CHAT_STATES)[number]

export const originId = (message: Element): string | undefined =>
  (message.getChild('origin-id', NS.SID) ?? message.getChild('origin-id'))?.attrs.id || undefined

/**
 * When a stanza was sent, in milliseconds. Anybody can write such a time into his own message. So only trust it in an
 * archive's result, or in a message when the room itself wrote it, which `by` names.
 */
export function getDelayStamp(element: Element, by?: string): number | undefined {
  const delay = element.getChildren('delay', NS.DELAY).find(({ attrs }) => by === undefined || attrs.from === by)
  const ts = Date.parse(delay?.attrs.stamp ?? '')
  return Number.isFinite(ts) ? ts : undefined
}

export const extractChatState = (message: Element): ChatState | undefined =>
  CHAT_STATES.find((state) => message.getChild(state, NS.CHATSTATES))

/** Whose archive keeps the message: the room's, else that of the own account. */
const archiveOf = ({ attrs: { type, from } }: Element): string =>
  bareJid(type === 'groupchat' ? from : useSession.getState().jid)

/**
 * The message's ids in its archive. A server removes forged ones only if they carry exactly its own address: under any
 * other, the sender can write what he likes.
 */
export function stanzaIdsOf(message: Element): StanzaId[] {
  const archive = archiveOf(message)
  return message
    .getChildren('stanza-id', NS.SID)
    .flatMap(({ attrs: { by, id } }) => (by && by === archive && id ? [{ by, id }] : []))
}

/** The chat that a message belongs to. Notes to oneself may name no recipient: the archive leaves it out. */
export function chatOf({ attrs: { from, to, type } }: Element, me: string): string {
  const sender = bareJid(from)
  return type !== 'groupchat' && sender === me ? bareJid(to ?? me) : sender
}

/** The id of the message on every device. If the sender gave none, it is the archive's. */
export const messageStableId = (message: Element, archived?: StanzaId): string =>
  originId(message) ?? (message.attrs.id || (archived ?? stanzaIdsOf(message)[0])?.id || makeId('m'))

/** Whether its sender wants it to be in the archive. */
export const isStored = (message: Element): boolean => message.getChild('store', NS.HINTS) !== undefined

const controlKind = (message: Element) => message.getChild('control', CONTROL_NS)?.attrs.kind
const isOfCall = (message: Element): boolean => controlKind(message) === 'call'
export const isReaction = (message: Element): boolean => controlKind(message) === 'reactions'

/** Of what people tell each other during a call only the invitation asks to be stored. */
export const isCallInvitation = (message: Element): boolean => isOfCall(message) && isStored(message)

/**
 * Tells all devices of the account that one has dealt with a call. That one says so, and the caller, under the call's id.
 * Not all of these words ask to be stored, and most servers do it.
 */
export function isCallOutcome(message: Element, account: string): boolean {
  const { from, to = account, id = '' } = message.attrs
  const isCallers = id.startsWith('call') && !isCallInvitation(message)
  return isOfCall(message) && to === account && (bareJid(from) === account || isCallers)
}

/**
 * Whether a server or a room returned the message. An error because a single device went offline doesn't count: it gets
 * the message from the archive.
 */
export const isReturned = (message: Element): boolean =>
  message.name === 'message' &&
  message.attrs.type === 'error' &&
  !message.getChild('error')?.getChild('recipient-unavailable')

/** Whether it was returned because the server can't store it now, as with a full disk. */
export function isRefusedForNow(message: Element): boolean {
  const error = message.getChild('error')
  return error?.attrs.type === 'wait' && error.getChild('resource-constraint') !== undefined
}

/** Whether a reply really comes from that address: in a room, everybody's address begins with the room's. */
export const isFromAddress = (from: string | undefined, to: string | undefined): boolean =>
  bareJid(from) === bareJid(to) && (jidResource(to) !== '' || jidResource(from) === '' || !isRoomJid(to ?? ''))

/** Why it was returned, for the user. A room says "forbidden" to members who may only read. */
export const returnReason = (message: Element): string =>
  message.getChild('error')?.getChild('forbidden') && isRoomJid(message.attrs.from ?? '')
    ? 'Здесь вам можно только читать'
    : 'Не отправилось'
