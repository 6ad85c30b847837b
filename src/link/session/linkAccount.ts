import { bareJid } from '@/core/jid'
import { isRosterContact } from '@/core/session/contact'
import { rosterPeople } from '@/core/session/contactList'
import { personOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { enrolledLinkHash, enrolledLinkId, enrolledPasswordEnabled } from '@/link/device/enrollment'
import { ownLinkKind } from '@/link/frames/packet'
import { getLinkPair, type PairedDevice } from '@/link/pairing/pairCache'

/** The bare JID of the signed-in account; empty when there is none. */
export const linkOwner = (): string => bareJid(useSession.getState().jid)

/** This device's number for it; empty when the storage refuses one. */
export const ownNumber = (): string => enrolledLinkId(linkOwner()) ?? ''

/** Only these can be linked: whoever merely wrote, or was removed, isn't one of them. */
export const isRosterPerson = (jid: string): boolean => isRosterContact(personOf(jid))

/** The device that this one is paired with, at the contact. */
export const pairWith = (peer: string): PairedDevice | null => getLinkPair(linkOwner(), bareJid(peer), ownNumber())

/** The contacts whose device this one is paired with. */
export function linkedContacts(): { jid: string; pair: PairedDevice }[] {
  const [owner, number] = [linkOwner(), ownNumber()] // each is read from the storage
  return rosterPeople(useSession.getState()).flatMap((contact) => {
    const pair = getLinkPair(owner, contact.jid, number)
    return pair ? [{ jid: contact.jid, pair }] : []
  })
}

/** An address that two sources write alike: the bare JID in lower case, the resource as it is. */
export function linkRoute(address: string): string {
  const slash = address.indexOf('/')
  return slash < 0 ? bareJid(address) : bareJid(address) + address.slice(slash)
}

/** Whether this computer lets people in by its password now. */
export const ownCardOpen = (): boolean =>
  ownLinkKind() === 'windows' &&
  enrolledPasswordEnabled(linkOwner(), useSettings.getState().linkOpen) &&
  enrolledLinkHash(linkOwner()) !== ''
