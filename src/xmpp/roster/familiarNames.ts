import { nameBehindAddress, withAddress } from '@/core/chatprefs/nameStranger'
import { bareJid, jidDomain, localPart } from '@/core/jid'
import { type Contact, isRosterContact } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { keepStoredList, readStoredList } from '@/core/storedList'

/*
 * Anybody with the password can take a friend off the list and put himself there under the friend's name. So a name that
 * comes when this device has a list already stands beside its address, until the user has written to him.
 */

type Named = Pick<Contact, 'jid' | 'name'>

const storageKey = () => `tremzorchat-familiar:${bareJid(useSession.getState().jid)}`
const lineOf = ({ jid, name }: Named) => `${bareJid(jid)} ${name}`

function makeFamiliar(people: readonly Named[]): void {
  const added = new Set(people.map(({ jid }) => bareJid(jid)))
  const others = readStoredList(storageKey()).filter((line) => !added.has(line.split(' ', 1)[0]!))
  keepStoredList(storageKey(), [...others, ...people.map(lineOf)])
}

/** Such a name says what the address says. */
const isPartOfAddress = ({ jid, name }: Named) =>
  name === localPart(jid) && jidDomain(jid) === jidDomain(useSession.getState().jid)

/** The people of the roster as this device lists them. Its first list counts as it is. */
export function nameContacts(people: readonly Contact[]): Contact[] {
  const familiar = new Set(readStoredList(storageKey()))
  if (familiar.size === 0) makeFamiliar(people)
  const isKnown = (person: Named) => familiar.size === 0 || familiar.has(lineOf(person)) || isPartOfAddress(person)
  return people.map((person) =>
    isKnown(person) ? person : { ...person, name: withAddress(bareJid(person.jid), person.name) },
  )
}

/** A text has left for him, written with the address in sight. */
export function noteWrittenTo(jid: string): void {
  const contact = contactOf(jid)
  const name = contact && isRosterContact(contact) && nameBehindAddress(contact)
  if (!name) return
  makeFamiliar([{ jid: contact.jid, name }])
  useSession.getState().setContactName(contact.jid, name)
}

/** For the end of a login. */
export const forgetFamiliarNames = (): void => keepStoredList(storageKey(), [])
