import { openChat } from '@/chat/openChat'
import { announce } from '@/core/appBus'
import { nameStranger } from '@/core/chatprefs/nameStranger'
import { makeId } from '@/core/ids'
import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { contactOf } from '@/core/session/contactOf'
import { xml } from '@/xmpp/client/createXmppClient'
import { getXmpp } from '@/xmpp/client/sessionRuntime'

/** Puts somebody out of the cabin. He may come back. */
export async function kickFromCabin(room: string, nick: string, reason = 'Убрали из каюты'): Promise<void> {
  const client = getXmpp()
  if (!client) throw new Error('Нет связи с сервером')
  const item = xml('item', { nick, role: 'none' }, xml('reason', {}, reason))
  const query = xml('query', { xmlns: NS.MUC_ADMIN }, item)
  await client.iqCaller.request(xml('iq', { type: 'set', to: bareJid(room), id: makeId('rkick') }, query))
}

/** Leaves the cabins for the chat with a member, who may be no contact yet. */
export function openOccupantChat(jid: string, nick: string): void {
  if (!contactOf(jid)) nameStranger(jid, nick, '', Date.now())
  openChat(jid)
  announce('tremzor-hide-rooms')
}
