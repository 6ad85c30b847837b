import { bareJid, isCabinRoom } from '@/core/jid'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { roomRecipients } from '@/xmpp/ports'

/** Whom the user lets read him in the room. */
export const allowedPeople = (account: string, room: string) =>
  roomRecipients.load(account, room).filter((jid) => jid !== bareJid(account))

/**
 * Nobody may read the user in the room, though there are people: what he writes waits for his word about them. A group's
 * may be away.
 */
export const awaitsApproval = (account: string, room: string): boolean => {
  const { members, awayMembers } = everyRoomReader(account, room)
  const isAnybody = members.length > 0 || (awayMembers.length > 0 && !isCabinRoom(room))
  return isAnybody && allowedPeople(account, room).length === 0
}

/**
 * For whom a room message is encrypted: for those whom the user allowed, online or not. Others get no key and hold
 * nobody up. While nobody is allowed, everybody is named, and encryption then refuses. Into a cabin people may be let
 * before they ever signed in, so there only those inside must be reached; whoever was put out reads no more.
 */
export function roomReaders(account: string, room: string): { members: string[]; awayMembers: string[] } {
  const { contacts, getMucMemberBareJids } = useSession.getState()
  const members = getMucMemberBareJids(room)
  const isCabin = isCabinRoom(room)
  const allowed = allowedPeople(account, room).filter((jid) => !isCabin || members.includes(jid))
  const readers = allowed.length > 0 ? allowed : members
  const reached = new Set(
    isCabin ? Object.values(findContact(contacts, room)?.mucOccupantJids ?? {}).map(bareJid) : members,
  )
  return {
    members: readers.filter((jid) => reached.has(jid)),
    awayMembers: readers.filter((jid) => !reached.has(jid)),
  }
}

/** Everybody who may have read something in a room, whatever he is allowed now. */
export const everyRoomReader = (account: string, room: string): { members: string[]; awayMembers: string[] } => ({
  members: useSession.getState().getMucMemberBareJids(room),
  awayMembers: roomRecipients.everybody(account, room),
})
