import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { DEFAULT_XMPP_DOMAIN } from '@/core/deployment'
import { shownNick } from '@/core/incomingBounds'
import { bareJid, jidDomain, localPart } from '@/core/jid'
import { type ChatMessage, writerOf } from '@/core/session/chatMessage'
import type { SessionState } from '@/core/session/sessionState'

/**
 * The bare address of whoever wrote a message in a room; empty where nobody can tell any more. Who has the nick now
 * counts only for what earlier versions decrypted without keeping its sender: an unencrypted message could be from
 * anybody.
 */
export function writerInRoom(
  { resolveMucOccupantJid }: Pick<SessionState, 'resolveMucOccupantJid'>,
  room: string,
  message: ChatMessage,
): string {
  const writer = writerOf(message)
  if (writer || !message.encrypted) return writer ?? ''
  return bareJid(resolveMucOccupantJid(room, message.mucNick ?? ''))
}

/** As everybody is called who chose no other name. His second device has a number behind it. */
export const isOwnName = (nick: string, address: string): boolean =>
  nick.replace(/ [2-9]$/, '').toLowerCase() === localPart(address).toLowerCase()

/** The author before a room's last message in the list of chats: anybody can enter under the name of a friend. */
export function shortAuthor(message: ChatMessage): string {
  const nick = shownNick(message.mucNick ?? '')
  const writer = writerOf(message)
  if (!writer) return message.encrypted ? nick : `${nick} (?)`
  if (jidDomain(writer) !== DEFAULT_XMPP_DOMAIN) return writer
  return isOwnName(nick, writer) ? nick : localPart(writer)
}

/** The same for the user alone: others mustn't read what he calls somebody. */
export const namedAuthor = (message: ChatMessage): string =>
  useChatPrefs.getState().get(writerOf(message) ?? '').nickname || shortAuthor(message)
