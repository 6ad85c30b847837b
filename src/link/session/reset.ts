import { forgetAnnouncement } from '@/link/session/announceCard'
import { forgetCardRoutes } from '@/link/session/cardRoutes'
import { forgetRequestTimes } from '@/link/session/requestTimes'
import { goIdle } from '@/link/session/sessionWork'

/** The account ends, or Link can't tell any more whom it reaches: nothing runs on. `note`: why, for the user. */
export function resetLink(note = ''): void {
  forgetAnnouncement()
  forgetCardRoutes()
  forgetRequestTimes()
  goIdle(note)
}
