import { bareJid } from '@/core/jid'
import { russianOrder } from '@/core/russianOrder'
import { sameItems } from '@/core/sameItems'
import { type Contact, isRosterContact, withCabinKind } from '@/core/session/contact'
import { sortedIndex } from '@/core/sortedIndex'

const compareByActivity = (a: Contact, b: Contact): number =>
  (b.lastTs ?? 0) - (a.lastTs ?? 0) ||
  (b.unread ?? 0) - (a.unread ?? 0) ||
  russianOrder.compare(a.name || a.jid, b.name || b.jid)

/** Lists that are in this order: in them a changed contact only has to find its new place. */
const inOrder = new WeakSet<readonly Contact[]>()

function noteInOrder(contacts: Contact[]): Contact[] {
  inOrder.add(contacts)
  return contacts
}

/** The latest activity first, then the unread, then by name. */
const sortContactsByActivity = (contacts: Contact[]): Contact[] =>
  inOrder.has(contacts) ? contacts : noteInOrder(contacts.toSorted(compareByActivity))

export function findContact(contacts: readonly Contact[], jid: string): Contact | undefined {
  const bare = bareJid(jid)
  return contacts.find((contact) => contact.jid === bare)
}

let indexed: { contacts: readonly Contact[]; byJid: ReadonlyMap<string, Contact> } | undefined

/** For what asks in many places at once, such as every row of a list: one index serves them all. */
export function contactByJid(contacts: readonly Contact[], jid: string | null | undefined): Contact | undefined {
  if (indexed?.contacts !== contacts)
    indexed = { contacts, byJid: new Map(contacts.map((contact) => [contact.jid, contact])) }
  return indexed.byJid.get(bareJid(jid))
}

type People = Record<'contacts' | 'unlisted', readonly Contact[]>

/** The same, also for whom `contacts` leaves out. */
export const findPerson = ({ contacts, unlisted }: People, jid: string): Contact | undefined =>
  contactByJid(contacts, jid) ?? findContact(unlisted, jid)

export const rosterPeople = ({ contacts, unlisted }: People): Contact[] =>
  [...contacts, ...unlisted].filter(isRosterContact)

/** Puts a new or changed contact where it belongs by its activity. */
export function placeContact(contacts: Contact[], contact: Contact): Contact[] {
  const others = contacts.filter((other) => other.jid !== contact.jid)
  if (!inOrder.has(contacts)) return sortContactsByActivity([...others, contact])
  return noteInOrder(others.toSpliced(sortedIndex(others, contact, compareByActivity), 0, contact))
}

/** Changes one contact at its place; the same list when there is none or `change` answers the same record. */
export function changeContact(contacts: Contact[], jid: string, change: (contact: Contact) => Contact): Contact[] {
  const old = findContact(contacts, jid)
  const changed = old && change(old)
  if (!changed || changed === old) return contacts
  const place = contacts.indexOf(old)
  const next = contacts.with(place, changed)
  const [before, after] = [next[place - 1], next[place + 1]]
  const fits =
    (!before || compareByActivity(before, changed) <= 0) && (!after || compareByActivity(changed, after) <= 0)
  return fits && inOrder.has(contacts) ? noteInOrder(next) : next
}

/** Whether two plain values say the same; a missing field equals an undefined one. */
export function sameData(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (!a || !b || typeof a !== 'object' || typeof b !== 'object') return false
  const [left, right] = [a as Record<string, unknown>, b as Record<string, unknown>]
  return [...Object.keys(left), ...Object.keys(right)].every((key) => sameData(left[key], right[key]))
}

/** The record with the fields merged; the same record when they say nothing new. */
export function patchContact(contact: Contact, fields: Partial<Contact>): Contact {
  const keys = Object.keys(fields) as (keyof Contact)[]
  return keys.every((key) => sameData(contact[key], fields[key])) ? contact : { ...contact, ...fields }
}

/** A roster or a bookmark tells the name, subscription and circles. Of the rest it only adds what isn't known. */
function mergeEntry(contact: Contact, entry: Contact): Contact {
  const known = Object.fromEntries(Object.entries(contact).filter(([, value]) => value !== undefined))
  const merged: Contact = {
    ...entry,
    ...known,
    jid: contact.jid,
    name: entry.name,
    subscription: entry.subscription,
    circles: entry.circles,
    kind: entry.kind || contact.kind,
    mucNick: entry.mucNick || contact.mucNick,
    mucRole: entry.mucRole || contact.mucRole,
    subject: entry.subject || contact.subject,
    profileLevel: entry.profileLevel ?? contact.profileLevel,
  }
  return sameData(contact, merged) ? contact : merged
}

/**
 * The contacts after a list from the roster or the bookmarks: it adds and updates, but never removes.
 * The same list when it says nothing new.
 */
export function mergeContactList(contacts: Contact[], list: readonly Contact[]): Contact[] {
  const merged = new Map<string, Contact>()
  for (const entry of list.map(withCabinKind)) {
    const jid = bareJid(entry.jid)
    const known = merged.get(jid) ?? findContact(contacts, jid)
    merged.set(jid, known ? mergeEntry(known, entry) : { ...entry, jid })
  }
  for (const contact of contacts) {
    const jid = bareJid(contact.jid)
    if (!merged.has(jid)) merged.set(jid, contact)
  }
  const next = sortContactsByActivity([...merged.values()])
  return sameItems(next, contacts) ? noteInOrder(contacts) : next
}
