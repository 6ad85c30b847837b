import { contactByJid } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'

/** How many texts of the cabin's chat are unread: no list of chats shows them. */
export const useCabinUnread = (room: string): number =>
  useSession(({ contacts }) => contactByJid(contacts, room)?.unread ?? 0)
