import { bareJid } from '@/core/jid'
import { isRoom } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'

/** Whether the address looks like a room's: the domain is one of a group chat service. */
export function isLikelyMucJid(jid: string | null | undefined): boolean {
  const bare = bareJid(jid)
  const domain = bare.slice(bare.lastIndexOf('@') + 1)
  return domain.startsWith('muc.') || domain.includes('conference') || domain.includes('groups.')
}

/** Whether what is sent there goes to a room. */
export function isRoomJid(jid: string): boolean {
  const bare = bareJid(jid)
  return isRoom(useSession.getState().contacts.find((contact) => contact.jid === bare)) || isLikelyMucJid(bare)
}
