import { bareJid } from '@/core/jid'
import { type Contact, isRosterContact } from '@/core/session/contact'
import type { CurrentCabin } from '@/media/ports'

export interface GeoRecipient {
  jid: string
  type: 'chat' | 'groupchat'
}

interface Audience {
  /** The user's own bare JID. */
  own: string
  contacts: readonly Contact[]
  /** Which of them see the user. */
  seenBy: readonly string[]
  /** Who must not see the user. */
  denied: readonly string[]
  cabin: CurrentCabin | null
  /** Whom the user allowed to read there: its list of people is the server's. */
  cabinReaders: readonly string[]
}

/**
 * Everybody who may see where the user is. A cabin gets it as a whole only when nobody in it is denied, as far as its
 * members are known; with anybody denied, those who may read there get it one by one too.
 */
export function geoRecipients({ own, contacts, seenBy, denied, cabin, cabinReaders }: Audience): GeoRecipient[] {
  const deny = new Set(denied.map(bareJid))
  const listed = new Set(contacts.filter(isRosterContact).map(({ jid }) => bareJid(jid)))
  const people = new Set(seenBy.filter((jid) => listed.has(jid)))
  const others = cabin?.members.filter(({ jid, isMe }) => !isMe && bareJid(jid) !== own) ?? []
  const everybodyMay = deny.size === 0 || others.every(({ jid }) => jid && !deny.has(bareJid(jid)))
  if (deny.size > 0)
    for (const { jid } of others) if (jid && cabinReaders.includes(bareJid(jid))) people.add(bareJid(jid))
  return [
    ...[...people].filter((jid) => jid !== own && !deny.has(jid)).map((jid) => ({ jid, type: 'chat' as const })),
    ...(cabin && everybodyMay ? [{ jid: bareJid(cabin.room), type: 'groupchat' as const }] : []),
  ]
}
