import { useChatScreen } from '@/chat/chatScreenStore'
import type { ChatFilter } from '@/core/chatprefs/chatOrder'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { type Chat, isChat } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'

/** The chosen view. */
export function useChatFilter(): ChatFilter {
  const archive = useChatScreen((screen) => screen.archiveView)
  const folderId = useChatScreen((screen) => screen.folderId)
  const folders = useChatPrefs((prefs) => prefs.folders)
  if (archive) return { type: 'archive' }
  // A deleted folder may still be chosen.
  return folders.some(({ id }) => id === folderId) ? { type: 'folder', folderId: folderId! } : { type: 'all' }
}

/** The chats of the chosen view that the search leaves, in the list's order. `account` is a bare JID. */
export function useVisibleChats(account: string): Chat[] {
  const contacts = useSession((session) => session.contacts)
  const query = useChatScreen((screen) => screen.listQuery)
  const view = useChatFilter()
  const { filterContacts } = useChatPrefs()
  return filterContacts(contacts.filter(isChat), view, { q: query, meBare: account })
}
