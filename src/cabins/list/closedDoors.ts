import { perAccount } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/* Cabins that no refresh enters, until the user or an invitation opens them again. */

/** He saw who is inside and turned around. */
const declined = perAccount(() => new Set<string>())

/** They refused us. Asked once per connection: each try brings the cabin back into the list, which begins a new one. */
const refused = new WeakMap<XmppClient, Set<string>>()

export const noteDeclined = (room: string): void => void declined().add(room)

export function noteRefused(socket: XmppClient, room: string): void {
  refused.set(socket, (refused.get(socket) ?? new Set()).add(room))
}

export const isDoorClosed = (socket: XmppClient, room: string): boolean =>
  declined().has(room) || Boolean(refused.get(socket)?.has(room))

export function openDoor(jid: string): void {
  const room = bareJid(jid)
  const socket = getXmpp()
  declined().delete(room)
  if (socket) refused.get(socket)?.delete(room)
}
