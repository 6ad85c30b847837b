import { bareJid } from '@/core/jid'
import { serverNow } from '@/core/serverTime'
import { flushFileOutbox } from '@/xmpp/ports'

/*
 * While the user reviews a room's members, messages that he wrote there before wait until he is done: otherwise they
 * would be sent after the first approval, and nobody else could ever read them.
 */

/** When the review of a room began. */
const reviews = new Map<string, number>()

/** To be called when the list is shown; the returned function, when it closes. */
export function beginReview(room: string): () => void {
  reviews.set(bareJid(room), serverNow())
  return () => {
    reviews.delete(bareJid(room))
    void flushFileOutbox()
  }
}

/** Whether a message that was written at that time must wait for the end of the review. */
export const awaitsReview = (room: string, ts = 0): boolean => ts < (reviews.get(bareJid(room)) ?? 0)
