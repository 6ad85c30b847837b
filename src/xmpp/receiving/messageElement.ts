import type { Element } from '@xmpp/client-core'
import { makeId } from '@/core/ids'
import { NS } from '@/core/namespaces'
import type { StanzaId } from '@/core/session/chatMessage'

const CHAT_STATES = ['composing', 'paused', 'active', 'inactive', 'gone'] as const
export type ChatState = (typeof CHAT_STATES)[number]

export const originId = (message: Element): string | undefined =>
  (message.getChild('origin-id', NS.SID) ?? message.getChild('origin-id'))?.attrs.id || undefined

/** The time of a delayed stanza in milliseconds. */
export function getDelayStamp(element: Element): number | undefined {
  const ts = Date.parse(element.getChild('delay', NS.DELAY)?.attrs.stamp ?? '')
  return Number.isFinite(ts) ? ts : undefined
}

export const extractChatState = (message: Element): ChatState | undefined =>
  CHAT_STATES.find((state) => message.getChild(state, NS.CHATSTATES))

export const stanzaIdsOf = (message: Element): StanzaId[] =>
  message.getChildren('stanza-id', NS.SID).flatMap(({ attrs: { by, id } }) => (by && id ? [{ by, id }] : []))

/** The id by which the message is known on every device. For a sender who gives none it is the archive's. */
export const messageStableId = (message: Element, archived?: StanzaId): string =>
  originId(message) ?? (message.attrs.id || (archived ?? stanzaIdsOf(message)[0])?.id || makeId('m'))

/**
 * Whether a server or a room gave the message back. Not so when only a device went away before it said that it has
 * the text: the archive brings it there.
 */
export const isReturned = (message: Element): boolean =>
  message.name === 'message' &&
  message.attrs.type === 'error' &&
  !message.getChild('error')?.getChild('recipient-unavailable')
