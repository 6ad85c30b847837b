import { isOwnCabin, isSameDomain, type PlainInvite } from '@/cabins/invites/inviteEnvelope'
import { bareJid } from '@/core/jid'
import { type Contact, isRoom, type MucMember } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { contactOf, personOf } from '@/core/session/contactOf'
import { fetchMucRoster } from '@/xmpp/rooms/roomMembers'

export const MODERATORS: readonly string[] = ['owner', 'admin']
export const BELONGING: readonly string[] = [...MODERATORS, 'member']

/** Somebody of the roster whose presence we may see. */
export const isSubscribedPerson = (contact: Contact | undefined): contact is Contact =>
  contact !== undefined && !isRoom(contact) && ['both', 'to'].includes(contact.subscription ?? '')

/** Whether an invitation from there may be used. */
export const isInvitingContact = (from: string, own: string, contacts: readonly Contact[]): boolean =>
  bareJid(from) !== bareJid(own) && isSameDomain(from, own) && isSubscribedPerson(findContact(contacts, from))

export const affiliationIn = (room: { mucMembers?: readonly MucMember[] } | undefined, jid: string): string =>
  room?.mucMembers?.find((member) => member.jid === bareJid(jid))?.affiliation ?? ''

/** Right after the start an invitation may come before the program has entered its cabins and knows their people. */
async function membersOf(room: string): Promise<readonly MucMember[]> {
  const known = contactOf(room)?.mucMembers
  return known?.length ? known : fetchMucRoster(room)
}

/** Whether the cabin may come into the list under that name, and with that PIN. */
export async function isTrustedInvite({ room }: PlainInvite, from: string): Promise<boolean> {
  if (!isSubscribedPerson(personOf(from)) || !isOwnCabin(room)) return false
  // Only they can invite: anybody else would just give a cabin that we know the look of another one.
  const mucMembers = await membersOf(room)
  return mucMembers.length === 0 || MODERATORS.includes(affiliationIn({ mucMembers }, from))
}

/**
 * Whether a call or an old invitation may name a cabin that has no name here. The user must belong to it. Into his own
 * he let everybody himself: after the loss of his phone only they know the name.
 */
export async function mayNameCabin(room: string, from: string, own: string): Promise<boolean> {
  if (!isOwnCabin(room) || (from !== own && !isSubscribedPerson(personOf(from)))) return false
  const mucMembers = await membersOf(room)
  const [theirs, ours] = [affiliationIn({ mucMembers }, from), affiliationIn({ mucMembers }, own)]
  const mayTell = from === own || ours === 'owner' ? BELONGING : MODERATORS
  return BELONGING.includes(ours) && mayTell.includes(theirs)
}
