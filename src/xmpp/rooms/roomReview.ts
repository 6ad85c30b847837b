import { bareJid } from '@/core/jid'
import { serverNow } from '@/core/serverTime'
import { flushFileOutbox } from '@/xmpp/ports'

/*
 * While the user reviews a room's members, messages that he wrote there before wait until he is done: otherwise they
 * would be sent after the first approval, and nobody else could ever read them.
 */

interface Review {
  room: string
  since: number
}

/** A dialog may lie over a list in which the user decides too. */
const reviews = new Set<Review>()

/** To be called when the list is shown; the returned function, when it closes. */
export function beginReview(room: string): () => void {
  const review = { room: bareJid(room), since: serverNow() }
  reviews.add(review)
  return () => {
    reviews.delete(review)
    void flushFileOutbox()
  }
}

/** Whether a message that was written at that time must wait for the end of the review. */
export const awaitsReview = (room: string, ts = 0): boolean =>
  [...reviews].some((review) => review.room === bareJid(room) && ts < review.since)
