import { bareJid, localPart, sameBareJid } from '@/core/jid'
import { russianOrder } from '@/core/russianOrder'
import type { Contact } from '@/core/session/contact'

export interface MemberRow {
  /** The real bare JID, or "nick:" and the nick where the room hides it. */
  key: string
  nick: string
  realJid?: string
  affiliation?: string
  /** In the room right now. */
  online: boolean
  isMe: boolean
}

const byPresence = (a: MemberRow, b: MemberRow) =>
  Number(b.online) - Number(a.online) || Number(b.isMe) - Number(a.isMe) || russianOrder.compare(a.nick, b.nick)

/**
 * Everybody who is in a room or belongs to it: whoever is there first, then the user, then by nick. Who left still
 * reads, as long as he is allowed to.
 */
export function memberRows(room: Contact, account: string, people: ReadonlySet<string>): MemberRow[] {
  const { mucMembers = [], mucOccupants = [], mucOccupantJids = {}, mucNick } = room
  const addresses = new Map(Object.entries(mucOccupantJids))
  const rows = new Map<string, MemberRow>()
  for (const { jid, nick, affiliation } of mucMembers) {
    const realJid = bareJid(jid)
    const present = mucOccupants.find((occupant) => sameBareJid(addresses.get(occupant), realJid))
    rows.set(realJid, {
      key: realJid,
      nick: present || nick || localPart(realJid) || realJid,
      realJid,
      affiliation,
      // Where the room shows whose a nick is, another person may have taken it.
      online: present !== undefined || (nick !== undefined && mucOccupants.includes(nick) && !addresses.has(nick)),
      isMe: sameBareJid(realJid, account),
    })
  }
  const known = new Set([...rows.values()].filter(({ online }) => online).map(({ nick }) => nick))
  for (const nick of mucOccupants) {
    const realJid = bareJid(addresses.get(nick)) || undefined
    if (!realJid && known.has(nick)) continue // a member whom the room shows by nick only
    const key = realJid ?? `nick:${nick}`
    const isMe = sameBareJid(realJid, account) || nick === mucNick
    rows.set(key, { ...(rows.get(key) ?? { key, realJid, isMe }), nick, online: true })
  }
  for (const realJid of people)
    if (!rows.has(realJid))
      rows.set(realJid, { key: realJid, nick: localPart(realJid), realJid, online: false, isMe: false })
  return [...rows.values()].toSorted(byPresence)
}

/** How many there are and, where some are away, how many are in the room. */
export function memberCount(rows: readonly MemberRow[]): string {
  const online = rows.filter((row) => row.online).length
  return online === rows.length ? String(online) : `${online} online / ${rows.length}`
}
