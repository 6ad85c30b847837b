import { bareJid, isCabinRoom } from '@/core/jid'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { roomRecipients } from '@/xmpp/ports'

/** Whom the user lets read him in the room. */
export const allowedPeople = (account: string, room: string) =>
  roomRecipients.load(account, room).filter((jid) => jid !== bareJid(account))

/**
 * For whom a room message is encrypted. In ordinary groups for those whom the user allowed, online or not: others get
 * no key and hold nobody up. While nobody is allowed, everybody is named, and encryption then refuses. In cabins people
 * may be allowed before they ever signed in, so only those inside must be reached.
 */
export function roomReaders(account: string, room: string): { members: string[]; awayMembers: string[] } {
  const { contacts, getMucMemberBareJids } = useSession.getState()
  const members = getMucMemberBareJids(room)
  if (isCabinRoom(room)) {
    const inside = new Set(Object.values(findContact(contacts, room)?.mucOccupantJids ?? {}).map(bareJid))
    const isInside = (jid: string) => inside.has(jid)
    return { members: members.filter(isInside), awayMembers: members.filter((jid) => !isInside(jid)) }
  }
  const allowed = allowedPeople(account, room)
  if (allowed.length === 0) return { members, awayMembers: [] }
  const isMember = (jid: string) => members.includes(jid)
  return { members: allowed.filter(isMember), awayMembers: allowed.filter((jid) => !isMember(jid)) }
}

/** Everybody who may have read something in a room, whatever he is allowed now. */
export const everyRoomReader = (account: string, room: string): { members: string[]; awayMembers: string[] } => ({
  members: useSession.getState().getMucMemberBareJids(room),
  awayMembers: roomRecipients.everybody(account, room),
})
