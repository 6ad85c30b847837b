import { useChatScreen } from '@/chat/chatScreenStore'
import { draftLine } from '@/chat/list/draftLine'
import type { ChatFilter } from '@/core/chatprefs/chatOrder'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { type Chat, isChat, isRosterContact } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'
import { useFileOutbox } from '@/media/outbox/fileOutbox'

/** The chosen view. */
export function useChatFilter(): ChatFilter {
  const archive = useChatScreen((screen) => screen.archiveView)
  const folderId = useChatScreen((screen) => screen.folderId)
  const folders = useChatPrefs((prefs) => prefs.folders)
  if (archive) return { type: 'archive' }
  // A deleted folder may still be chosen.
  return folders.some(({ id }) => id === folderId) ? { type: 'folder', folderId: folderId! } : { type: 'all' }
}

/** The chats to show, in the list's order: those of the chosen view, or all that a search finds. `account` is a bare JID. */
export function useVisibleChats(account: string): Chat[] {
  const contacts = useSession((session) => session.contacts)
  const unlisted = useSession((session) => session.unlisted)
  const activeJid = useSession((session) => session.activeJid)
  const query = useChatScreen((screen) => screen.listQuery)
  const files = useFileOutbox((outbox) => outbox.files)
  const view = useChatFilter()
  const { filterContacts, get, isArchived, isMuted, sortContacts } = useChatPrefs()
  const chats = contacts.filter(isChat)
  if (query.trim()) {
    // Whose chat was removed is still a friend: one finds him, and writes to him again.
    const people = unlisted.filter((person): person is Chat => isRosterContact(person))
    return filterContacts([...chats, ...people], { type: 'everywhere' }, { q: query, meBare: account })
  }
  if (view.type !== 'all') return filterContacts(chats, view, { meBare: account })
  // The archive keeps no news to itself. A row doesn't go away from under the finger that opened it, nor with half an answer.
  const isAnswered = (jid: string) => get(jid).openedFromList && (jid === activeJid || draftLine(jid, files) !== '')
  const isShown = ({ jid, unread }: Chat) => !isArchived(jid) || (unread ? !isMuted(jid) : isAnswered(jid))
  return sortContacts(chats.filter(isShown), account)
}
