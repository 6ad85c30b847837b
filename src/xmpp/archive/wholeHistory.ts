import { isCabinRoom } from '@/core/jid'
import { isRoom } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { wait } from '@/core/wait'
import { loadOlderChatHistory } from '@/xmpp/archive/chatHistoryPages'
import { isMucSendReady } from '@/xmpp/rooms/roomState'

const PAUSE_MS = 3000
/** Together half a minute for all chats: a phone that changes its network is back by then. */
const MOST_PAUSES = 10

export interface HistoryProgress {
  /** The number of the chat, from 1 on. */
  chat: number
  chats: number
  /** How many of its messages are there. */
  messages: number
}

/**
 * Reads all chats from the archive to their beginnings, for a page that stores none. Answers whether nothing is
 * missing. What `onProgress` throws ends it.
 */
export async function loadWholeHistory(onProgress: (progress: HistoryProgress) => void): Promise<boolean> {
  const chats = useSession
    .getState()
    .contacts.filter((contact) => !isRoom(contact) || (isMucSendReady(contact.jid) && !isCabinRoom(contact.jid)))
  let pauses = 0
  let isWhole = true
  for (const [n, { jid }] of chats.entries()) {
    const isRead = () => contactOf(jid)?.mamComplete === true
    while (!isRead()) {
      onProgress({ chat: n + 1, chats: chats.length, messages: messagesWith(jid).length })
      if ((await loadOlderChatHistory(jid)) || isRead()) continue
      if (pauses === MOST_PAUSES) break
      pauses++
      await wait(PAUSE_MS)
    }
    isWhole &&= isRead()
  }
  return isWhole
}
