import { bareJid } from '@/core/jid'
import { serverNow } from '@/core/serverTime'
import { flushFileOutbox } from '@/xmpp/ports'

/*
 * While the user goes through a room's people, what he wrote there before waits until he is done: it would leave with
 * the first whom he allows, and nobody else could ever read it.
 */

/** By room: since when. */
const reviews = new Map<string, number>()

/** To be called when the user is shown the list; the answer, when it closes. */
export function beginReview(room: string): () => void {
  reviews.set(bareJid(room), serverNow())
  return () => {
    reviews.delete(bareJid(room))
    void flushFileOutbox()
  }
}

/** Whether something for the room, written at that time, waits until the user is done. */
export const awaitsReview = (room: string, ts = 0): boolean => ts < (reviews.get(bareJid(room)) ?? 0)
