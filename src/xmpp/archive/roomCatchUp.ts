import { log } from '@/core/log/logger'
import { fetchMamHistory } from '@/xmpp/archive/chatHistoryPages'
import { encryption } from '@/xmpp/ports'
import { isRoomHistoryReached } from '@/xmpp/rooms/roomState'

const MAX_PAGES = 25

/**
 * Reads what a room's own replay of its last messages left out, newest first, until something known before comes up.
 * At once, since the keys of texts missed here are kept only while few follow them.
 */
export async function readMissedRoomMessages(room: string, newestKnownTs: number): Promise<void> {
  if (!encryption.isReady() || isRoomHistoryReached(room)) return
  let beforeId: string | undefined
  try {
    for (let pages = 0; pages < MAX_PAGES; pages++) {
      const page = await fetchMamHistory(room, { group: true, beforeId, keepCursor: true })
      const oldest = page.messages[0]?.ts ?? Infinity
      if (page.complete || page.openedBefore || oldest <= newestKnownTs || !page.firstId) return
      beforeId = page.firstId
    }
  } catch (error) {
    log.info('mam', 'room catch-up ended early', { room, error })
  }
}
