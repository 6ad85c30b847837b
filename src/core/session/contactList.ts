import { bareJid } from '@/core/jid'
import { russianOrder } from '@/core/russianOrder'
import type { Contact } from '@/core/session/contact'

const compareByActivity = (a: Contact, b: Contact): number =>
  (b.lastTs ?? 0) - (a.lastTs ?? 0) ||
  (b.unread ?? 0) - (a.unread ?? 0) ||
  russianOrder.compare(a.name || a.jid, b.name || b.jid)

/** The latest activity first; the same list when it is in order already. */
export function sortContactsByActivity(contacts: Contact[]): Contact[] {
  const sorted = contacts.every((contact, i) => i === 0 || compareByActivity(contacts[i - 1]!, contact) <= 0)
  return sorted ? contacts : contacts.toSorted(compareByActivity)
}

/** Places by bare JID. A list with a replaced record keeps the places, so a flood of presences builds them once. */
const places = new WeakMap<readonly Contact[], Map<string, number>>()

function placeOf(contacts: readonly Contact[], jid: string): number {
  let map = places.get(contacts)
  if (!map) {
    map = new Map()
    for (const [place, contact] of contacts.entries()) {
      const bare = bareJid(contact.jid)
      if (!map.has(bare)) map.set(bare, place)
    }
    places.set(contacts, map)
  }
  return map.get(bareJid(jid)) ?? -1
}

export const findContact = (contacts: readonly Contact[], jid: string): Contact | undefined =>
  contacts[placeOf(contacts, jid)]

/** Changes one contact; the same list when there is none or `change` answers the same record. */
export function changeContact(contacts: Contact[], jid: string, change: (contact: Contact) => Contact): Contact[] {
  const place = placeOf(contacts, jid)
  const old = contacts[place]
  if (!old) return contacts
  const changed = change(old)
  if (changed === old) return contacts
  const next = contacts.with(place, changed)
  if (changed.jid === old.jid) places.set(next, places.get(contacts)!)
  return next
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

/** Known from presence, messages and the archive: a roster or a bookmark has nothing to say about it. */
const LIVE_FIELDS = [
  'lastPreview',
  'lastTs',
  'resources',
  'status',
  'avatarUrl',
  'mucJoined',
  'mucOccupants',
  'mucOccupantJids',
  'mucOccupantColors',
  'mucMembers',
  'callNicks',
  'callPreparingNicks',
  'callVoicePairs',
] as const
const ARCHIVE_FIELDS = ['chatState', 'chatStateAt', 'mamFirstId', 'mamComplete', 'mamLoaded'] as const

function copyField<K extends keyof Contact>(to: Contact, from: Contact, key: K) {
  to[key] = from[key]
}

function mergeEntry(contact: Contact, entry: Contact): Contact {
  const merged: Contact = {
    ...entry,
    jid: contact.jid,
    unread: contact.unread ?? entry.unread ?? 0,
    profileLevel: entry.profileLevel ?? contact.profileLevel,
    kind: entry.kind || contact.kind,
    mucNick: entry.mucNick || contact.mucNick,
    mucRole: entry.mucRole || contact.mucRole,
    subject: entry.subject || contact.subject,
  }
  for (const key of LIVE_FIELDS) if (contact[key] !== undefined) copyField(merged, contact, key)
  for (const key of ARCHIVE_FIELDS) copyField(merged, contact, key)
  return sameData(contact, merged) ? contact : merged
}

/**
 * The contacts after a list from the roster or the bookmarks: it adds and updates, but never removes.
 * The same list when it says nothing new.
 */
export function mergeContactList(
  contacts: Contact[],
  list: readonly Contact[],
  storedUnread: (jid: string) => number | undefined,
): Contact[] {
  const merged = new Map<string, Contact>()
  for (const entry of list) {
    const jid = bareJid(entry.jid)
    const known = merged.get(jid) ?? findContact(contacts, jid)
    merged.set(
      jid,
      known ? mergeEntry(known, entry) : { ...entry, jid, unread: entry.unread ?? storedUnread(jid) ?? 0 },
    )
  }
  for (const contact of contacts) {
    const jid = bareJid(contact.jid)
    if (!merged.has(jid)) merged.set(jid, contact.unread === undefined ? { ...contact, unread: 0 } : contact)
  }
  const next = sortContactsByActivity([...merged.values()])
  return next.length === contacts.length && next.every((contact, i) => contact === contacts[i]) ? contacts : next
}
