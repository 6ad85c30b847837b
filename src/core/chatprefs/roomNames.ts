import { bareJid, localPart } from '@/core/jid'
import { isRoom, type Contact } from '@/core/session/contact'

/** Whether a program and not a person seems to have named the room. */
function looksGeneratedRoomId(local: string): boolean {
  const name = local.toLowerCase()
  return /^room-[a-z\d]+$/.test(name) || (/^[-_]?[a-z\d]{8,}$/.test(name) && /\d[a-z]/.test(name))
}

export function hasGeneratedRoomName(contact: Contact): boolean {
  const local = localPart(contact.jid)
  return isRoom(contact) && (!contact.name || contact.name.toLowerCase() === local) && looksGeneratedRoomId(local)
}

/** A name made of the people in the room; undefined when none is known. */
export function roomNameFromMembers(
  room: Contact,
  ownJid: string | null | undefined,
  label: (jid: string | undefined, nick: string | undefined) => string,
): string | undefined {
  const people = new Map<string, string | undefined>()
  for (const member of room.mucMembers ?? []) {
    const jid = bareJid(member.jid)
    if (jid && jid !== bareJid(ownJid) && !people.has(jid)) people.set(jid, member.nick)
  }
  const nicks = new Set(room.mucOccupants)
  nicks.delete('')
  nicks.delete(room.mucNick ?? '')

  const labels = people.size
    ? [...people].map(([jid, nick]) => label(jid, nick))
    : [...nicks].map((nick) => label(undefined, nick))
  const names = labels.map((name) => name.trim()).filter(Boolean)
  if (!names.length) return undefined
  return names.slice(0, 2).join(', ') + (names.length > 2 ? ` и ещё ${names.length - 2}` : '')
}
