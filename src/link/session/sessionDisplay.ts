import { deskRoleFor } from '@/link/desk/deskRole'
import { ownLinkKind } from '@/link/frames/packet'
import type { LinkSessionState } from '@/link/session/sessionState'

/** The computer that shows its screen marks the session with a plaque; everybody else works in its window. */
export const linkSessionDisplay = ({ peerKind, caller }: LinkSessionState): 'plaque' | 'window' =>
  deskRoleFor(ownLinkKind(), peerKind, caller) === 'host' ? 'plaque' : 'window'

export const showsLinkWindow = (session: LinkSessionState): boolean =>
  session.win && session.phase !== 'idle' && linkSessionDisplay(session) === 'window'

/** Somebody asks, and the user hasn't answered. */
export const isIncomingRequest = ({ phase, caller, sid, peer }: LinkSessionState): boolean =>
  phase === 'in' && !caller && sid !== '' && peer !== ''
