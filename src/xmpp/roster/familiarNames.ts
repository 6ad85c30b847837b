import { nameBehindAddress, withAddress } from '@/core/chatprefs/nameStranger'
import { bareJid, jidDomain, localPart } from '@/core/jid'
import { type Contact, isRosterContact } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { keepStoredList, readStoredList } from '@/core/storedList'

/*
 * Anybody with the password can replace a contact by himself, under the same name. So a name that is new to this device
 * shows with its address, until the user has written to that person.
 */

type Named = Pick<Contact, 'jid' | 'name'>

const storageKey = () => `tremzorchat-familiar:${bareJid(useSession.getState().jid)}`
const lineOf = ({ jid, name }: Named) => `${bareJid(jid)} ${name}`

function makeFamiliar(people: readonly Named[]): void {
  const added = new Set(people.map(({ jid }) => bareJid(jid)))
  const others = readStoredList(storageKey()).filter((line) => !added.has(line.split(' ', 1)[0]!))
  keepStoredList(storageKey(), [...others, ...people.map(lineOf)])
}

/** A Cyrillic letter among Latin ones looks like one of them. */
const isOfTwoAlphabets = (name: string) => /\p{Script=Latin}/u.test(name) && /\p{Script=Cyrillic}/u.test(name)

/** The name is only the first part of the address, so it can't mislead. */
const isPartOfAddress = ({ jid, name }: Named) =>
  name === localPart(jid) && jidDomain(jid) === jidDomain(useSession.getState().jid) && !isOfTwoAlphabets(name)

/** The roster's people as this device lists them. Its very first list is trusted as it is. */
export function nameContacts(people: readonly Contact[]): Contact[] {
  const familiar = new Set(readStoredList(storageKey()))
  if (familiar.size === 0) makeFamiliar(people)
  const isKnown = (person: Named) => familiar.size === 0 || familiar.has(lineOf(person)) || isPartOfAddress(person)
  return people.map((person) =>
    isKnown(person) ? person : { ...person, name: withAddress(bareJid(person.jid), person.name) },
  )
}

/** A message was sent to this person while the address was shown: from now on the name is enough. */
export function noteWrittenTo(jid: string): void {
  const contact = contactOf(jid)
  const name = contact && isRosterContact(contact) && nameBehindAddress(contact)
  if (!name) return
  makeFamiliar([{ jid: contact.jid, name }])
  useSession.getState().setContactName(contact.jid, name)
}

/** Called at sign-out. */
export const forgetFamiliarNames = (): void => keepStoredList(storageKey(), [])
