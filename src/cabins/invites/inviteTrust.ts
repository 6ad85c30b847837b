import { isOwnCabin, isSameDomain, type PlainInvite } from '@/cabins/invites/inviteEnvelope'
import { bareJid } from '@/core/jid'
import { type Contact, isRoom } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'

export const MODERATORS: readonly string[] = ['owner', 'admin']
export const BELONGING: readonly string[] = [...MODERATORS, 'member']

/** Somebody of the roster whose presence we may see. */
export const isSubscribedPerson = (contact: Contact | undefined): contact is Contact =>
  contact !== undefined && !isRoom(contact) && ['both', 'to'].includes(contact.subscription ?? '')

/** Whether an invitation from there may be used. */
export const isInvitingContact = (from: string, own: string, contacts: readonly Contact[]): boolean =>
  bareJid(from) !== bareJid(own) && isSameDomain(from, own) && isSubscribedPerson(findContact(contacts, from))

export const affiliationIn = (room: Contact | undefined, jid: string): string =>
  room?.mucMembers?.find((member) => member.jid === bareJid(jid))?.affiliation ?? ''

/** Whether the cabin may come into the list under that name, and with that PIN. */
export function isTrustedInvite({ room }: PlainInvite, from: string, contacts: readonly Contact[]): boolean {
  if (!isSubscribedPerson(findContact(contacts, from)) || !isOwnCabin(room)) return false
  // Only they can invite: anybody else would just give a cabin that we know the look of another one.
  const cabin = findContact(contacts, room)
  return !cabin?.mucMembers?.length || MODERATORS.includes(affiliationIn(cabin, from))
}
