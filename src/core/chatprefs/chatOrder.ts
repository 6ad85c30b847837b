import { isChatPinned, type ChatFolder, type ChatPrefEntry } from '@/core/chatprefs/chatPrefEntry'
import { hasGeneratedRoomName, roomNameFromMembers } from '@/core/chatprefs/roomNames'
import { SAVED_MESSAGES_NAME } from '@/core/ids'
import { bareJid, localPart, sameBareJid } from '@/core/jid'
import { russianOrder } from '@/core/russianOrder'
import type { Chat, Contact } from '@/core/session/contact'
import { nameFinder, nameFit } from '@/core/nameFinder'

/** The chats of one view: all, the archive, both, a roster group (empty: people without one) or a folder. */
export interface ChatFilter {
  type: 'all' | 'archive' | 'everywhere' | 'circle' | 'folder'
  circle?: string
  folderId?: string
}

type EntryOf = (jid: string) => ChatPrefEntry

export function chatDisplayName(entryOf: EntryOf, contact: Contact, ownJid?: string | null): string {
  const { nickname } = entryOf(contact.jid)
  if (nickname) return nickname
  if (sameBareJid(contact.jid, ownJid) || contact.name === SAVED_MESSAGES_NAME) return SAVED_MESSAGES_NAME
  const fromMembers =
    hasGeneratedRoomName(contact) &&
    roomNameFromMembers(
      contact,
      ownJid,
      (jid, nick) => (jid && entryOf(jid).nickname) || nick || (jid ? localPart(jid) : ''),
    )
  return fromMembers || contact.name || localPart(contact.jid) || contact.jid
}

/** Everything that decides a contact's place, read once for each contact. */
function placeKeys(entryOf: EntryOf, contact: Chat, ownJid: string | null | undefined) {
  const entry = entryOf(contact.jid)
  const pinned = isChatPinned(entry, contact.kind)
  return {
    contact,
    numbers: [
      Number(sameBareJid(contact.jid, ownJid)),
      Number(pinned),
      pinned && entry.pinned ? (entry.pinOrder ?? 1) : 0,
      Math.max(entry.lastTs ?? 0, contact.lastTs ?? 0),
      contact.unread ?? 0,
    ],
    name: contact.name || contact.jid,
  }
}

/** The chat list's order: the chat with oneself, pins from the newest on, then the latest activity. */
export function orderChats(entryOf: EntryOf, contacts: readonly Chat[], ownJid?: string | null): Chat[] {
  return contacts
    .map((contact) => placeKeys(entryOf, contact, ownJid))
    .toSorted((a, b) => {
      const deciding = a.numbers.findIndex((value, i) => value !== b.numbers[i])
      return deciding < 0 ? russianOrder.compare(a.name, b.name) : b.numbers[deciding]! - a.numbers[deciding]!
    })
    .map(({ contact }) => contact)
}

function isInView(filter: ChatFilter, folder: ChatFolder | undefined, entry: ChatPrefEntry, contact: Contact) {
  if (filter.type === 'everywhere') return true
  if (filter.type === 'archive') return Boolean(entry.archived)
  if (entry.archived) return false
  if (filter.type === 'circle')
    return filter.circle ? Boolean(contact.circles?.includes(filter.circle)) : !contact.circles?.length
  return filter.type !== 'folder' || Boolean(folder?.jids.includes(bareJid(contact.jid)))
}

export function filterChats(
  entryOf: EntryOf,
  folders: readonly ChatFolder[],
  contacts: readonly Chat[],
  filter: ChatFilter,
  { q = '', meBare }: { q?: string; meBare?: string | null },
): Chat[] {
  const folder = folders.find(({ id }) => id === filter.folderId)
  const inView = contacts.filter((contact) => isInView(filter, folder, entryOf(contact.jid), contact))
  const ordered = orderChats(entryOf, inView, meBare)
  if (!q.trim()) return ordered
  const typed = q.trim()
  const isFound = nameFinder(typed)
  const found = ordered.flatMap((contact) => {
    const names = [chatDisplayName(entryOf, contact, meBare), contact.name, contact.jid, entryOf(contact.jid).nickname]
    const fits = names.flatMap((name) => (name && isFound(name) ? nameFit(name, typed) : []))
    return fits.length > 0 ? { contact, fit: Math.max(...fits) } : []
  })
  return found.toSorted((a, b) => b.fit - a.fit).map(({ contact }) => contact) // Enter opens the first one
}
