import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import type { CabinStay } from '@/music/session/cabinSession'

/** Nobody can say now who is there and who may speak: what was known before the server connection broke counts. */
export const isCutOff = ({ lastSeen }: Pick<CabinStay, 'lastSeen'>): boolean =>
  lastSeen !== undefined || useSession.getState().conn !== 'online'

/** How the room calls the user; empty while he has no place there. */
export const nickOf = (room: string): string => contactOf(room)?.mucNick ?? ''

/** The room has told that the user is there. */
export function isListedIn(room: string): boolean {
  const { mucJoined, mucNick, mucOccupants = [] } = contactOf(room) ?? {}
  return Boolean(mucJoined && mucNick && mucOccupants.includes(mucNick))
}
