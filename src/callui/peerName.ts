import { chatName } from '@/chat/menus/chatName'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { useSession } from '@/core/session/sessionStore'

/** As the list of chats calls him, or a group. */
export function usePeerDisplayName(jid: string): string {
  useSession(() => chatName(jid)) // his own name, and who is in the group
  return useChatPrefs(() => chatName(jid)) // the name that the user gave him
}
