import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { isRoom } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import type { Element } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { roomRecipients } from '@/xmpp/ports'

/** Status codes: banned, or removed from a members-only room. */
const REMOVED = ['301', '321']

export const isRemoval = (codes: ReadonlySet<string>): boolean => REMOVED.some((code) => codes.has(code))

/** Stops encrypting for people who were removed from the room, and asking about them. */
export function forgetRecipients(room: string, banned: readonly string[]): void {
  const gone = new Set(banned.map(bareJid))
  roomRecipients.forget(bareJid(getLocalJid()), room, banned)
  // As a member who isn't allowed, he would hold up every message.
  const { contacts, setMucMembers } = useSession.getState()
  const members = findContact(contacts, room)?.mucMembers ?? []
  const staying = members.filter(({ jid }) => !gone.has(bareJid(jid)))
  if (staying.length < members.length) setMucMembers(room, staying)
}

/** Handles a room's notice that somebody who isn't there was removed. */
export function takeRemovalNews(message: Element): boolean {
  const { from = '', type = 'normal' } = message.attrs
  const x = message.getChild('x', NS.MUC_USER)
  const removed = x?.getChild('item')?.attrs.jid
  const codes = new Set(x?.getChildren('status').map(({ attrs }) => attrs.code ?? ''))
  if (type !== 'normal' || from.includes('/') || !removed || !isRemoval(codes)) return false
  if (isRoom(contactOf(from))) forgetRecipients(bareJid(from), [removed])
  return true
}
