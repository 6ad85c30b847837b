import { sayLastWord } from '@/link/session/leftSession'
import { sendFromHere, sendLinkDeny } from '@/link/session/send'
import { getLinkSession } from '@/link/session/sessionState'
import { goIdle, sessionRoute } from '@/link/session/sessionWork'

/** Ends whatever runs or waits, and tells the contact. */
export const endLinkSession = (): void => endSessionWith('')

/** The same, with a note of why for the user. */
export function endSessionWith(note: string): void {
  const { phase, peer, sid } = getLinkSession()
  const route = sessionRoute()
  goIdle(note)
  if (!peer || !sid || phase === 'idle' || phase === 'seek') return
  sayLastWord(() => {
    if (phase === 'in') sendLinkDeny(route, sid, 'declined')
    else sendFromHere(route, 'bye', sid)
  })
}
