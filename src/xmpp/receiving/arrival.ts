import type { Element } from '@xmpp/client-core'
import { bareJid, jidResource } from '@/core/jid'
import { placeAtEnd, placeOfArrival } from '@/core/places/messagePlaces'
import { placeByConfirmation } from '@/core/places/ownPlaces'
import { serverNow } from '@/core/serverTime'
import { contactOf } from '@/core/session/contactOf'
import { messagesWith } from '@/core/session/storedMessages'
import { noteRoomReplay, placeOfReplay } from '@/xmpp/archive/roomCatchUp'

/** How a message came to its chat. */
export interface Arrival {
  /** `put off`: it had to wait for the keys. `repeated`: by its room, to whoever joins. */
  kind: 'live' | 'put off' | 'repeated'
  chat: string
  /** When it came; what is repeated, when it was said. */
  at: number
  place: number
  /** The room tells a text that was written here, and stands there already. */
  isEcho: boolean
}

/** To be asked once for each message, in the order in which they come. `sent`: by another own device. */
export function arrivalOf(message: Element, sent: boolean, deferredSince: number | undefined): Arrival {
  const { type, from, to, id } = message.attrs
  const group = type === 'groupchat'
  const chat = bareJid(sent && !group ? to : from)
  const saidAt = group ? noteRoomReplay(message) : undefined
  if (saidAt !== undefined)
    return { kind: 'repeated', chat, at: saidAt, place: placeOfReplay(message, saidAt), isEcho: false }

  const list = messagesWith(chat)
  const arrived =
    deferredSince === undefined
      ? { kind: 'live' as const, at: serverNow(), place: placeAtEnd(chat, list) }
      : { kind: 'put off' as const, at: deferredSince, place: placeOfArrival(list, deferredSince) }
  // The user's other devices write under the same nick.
  const isOwnNick = group && jidResource(from) === contactOf(chat)?.mucNick
  const isEcho = isOwnNick && list.some((known) => known.mine && known.id === id)
  if (isEcho) placeByConfirmation(id ?? '', chat)
  return { ...arrived, chat, isEcho }
}
