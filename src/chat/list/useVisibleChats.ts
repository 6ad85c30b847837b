import { useChatScreen } from '@/chat/chatScreenStore'
import type { ChatFilter } from '@/core/chatprefs/chatOrder'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { type Chat, isChat } from '@/core/session/contact'
import { useSession } from '@/core/session/sessionStore'

/** The chats of the chosen view that the search leaves, in the list's order. `account` is a bare JID. */
export function useVisibleChats(account: string): Chat[] {
  const contacts = useSession((session) => session.contacts)
  const query = useChatScreen((screen) => screen.listQuery)
  const archive = useChatScreen((screen) => screen.archiveView)
  const folderId = useChatScreen((screen) => screen.folderId)
  const { folders, filterContacts } = useChatPrefs()
  return filterContacts(contacts.filter(isChat), viewOf(), { q: query, meBare: account })

  function viewOf(): ChatFilter {
    if (archive) return { type: 'archive' }
    // A deleted folder may still be chosen.
    return folders.some(({ id }) => id === folderId) ? { type: 'folder', folderId: folderId! } : { type: 'all' }
  }
}
