import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid } from '@/core/jid'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { isNumberKept } from '@/core/session/unread'
import { messagesWith } from '@/core/session/storedMessages'
import { ensureChatHistoryLoaded, loadOlderChatHistory } from '@/xmpp/archive/chatHistoryPages'
import { rememberedChats } from '@/xmpp/history/rememberedChats'

/** A page may hold nothing but receipts. */
const FURTHER_PAGES = 2

/** Loads the last message of each chat, from the top of the list on, where no history is stored. */
export async function readLastMessages(stillWanted: () => boolean): Promise<void> {
  const lastTs = (chat: string) => useChatPrefs.getState().get(chat).lastTs ?? 0
  const chats = rememberedChats(bareJid(useSession.getState().jid)).toSorted((a, b) => lastTs(b) - lastTs(a))
  // Of those that a kept number speaks of, some may have been deleted or read elsewhere since.
  const isWanted = (chat: string) =>
    (isNumberKept(chat) || messagesWith(chat).every(({ callEvent }) => callEvent)) && contactOf(chat) && stillWanted()
  for (const chat of chats) {
    if (isWanted(chat)) await ensureChatHistoryLoaded(chat)
    for (let pages = 0; pages < FURTHER_PAGES && isWanted(chat); pages++) if (!(await loadOlderChatHistory(chat))) break
  }
}
