import { isCurrentStay, occupantJid } from '@/cabinmedia/voice/currentStay'
import type { Stay } from '@/cabinmedia/voice/stay'
import { wait } from '@/core/wait'

/** How long a member has to begin. */
const THEIR_TURN_MS = 1000

/**
 * Calls a member who learns of us just now, and means to call us too. Of two offers that cross, one is thrown away with
 * the connection behind it: whoever would give in lets the other begin.
 */
export async function callInTurn(stay: Stay, nick: string): Promise<void> {
  const theirs = occupantJid(stay, nick)
  if (occupantJid(stay, stay.myNick) < theirs) await wait(THEIR_TURN_MS)
  const isWaiting = isCurrentStay(stay) && stay.readyNicks.has(nick) && !stay.byOccupant.has(theirs)
  if (isWaiting) stay.callMember(nick)
}
