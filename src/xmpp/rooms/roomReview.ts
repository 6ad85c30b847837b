import { onAnnounced } from '@/core/appBus'
import { bareJid, sameBareJid } from '@/core/jid'
import { typesOnScreen } from '@/core/platform/detect'
import { serverNow } from '@/core/serverTime'
import { flushFileOutbox } from '@/xmpp/ports'

/*
 * While the user reviews a room's members, messages that he wrote there before wait until he is done: otherwise they
 * would be sent after the first approval, and nobody else could ever read them.
 */

interface Review {
  room: string
  since: number
  hasDecided: boolean
}

/** A dialog may lie over a list in which the user decides too. */
const reviews = new Set<Review>()

/** A list may stay open for hours after the last decision. */
const NEXT_DECISION_MS = 15_000
/** Whoever walks away from the question keeps nothing from those who read him already. */
const NO_DECISION_MS = 120_000

/** To be called when the list is shown; the returned function, when it closes. `onEnd`: nothing waits for it any more. */
export function beginReview(room: string, since = serverNow(), onEnd?: () => void): () => void {
  const review: Review = { room: bareJid(room), since, hasDecided: false }
  const end = () => {
    reviews.delete(review)
    onEnd?.()
    void flushFileOutbox()
  }
  let timer = setTimeout(end, NO_DECISION_MS)
  const stop = onAnnounced('tremzor-room-recipients', (decided) => {
    if (!sameBareJid(decided.room, room)) return
    review.since = serverNow()
    review.hasDecided = true
    reviews.add(review)
    clearTimeout(timer)
    timer = setTimeout(end, NEXT_DECISION_MS)
  })
  reviews.add(review)
  return () => {
    stop()
    clearTimeout(timer)
    end()
  }
}

/** At a computer another tab is no pocket. */
const isInPocket = () => globalThis.document?.hidden === true && typesOnScreen()

/**
 * Whether a message that was written at that time must wait for the end of the review. A phone that is put away right
 * after an answer may sleep for hours: then it leaves at once.
 */
export const awaitsReview = (room: string, ts = 0): boolean =>
  [...reviews].some(
    (review) => review.room === bareJid(room) && ts < review.since && (review.hasDecided || !isInPocket()),
  )
