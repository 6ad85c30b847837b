import type { PeerSession } from '@/cabinmedia/voice/peerSession'

/** How old an offer may be before the member's return shows that he never got it. */
const INITIATE_STALE_MS = 3000
/** Somebody who was seen that recently may begin a repair although it isn't his turn. */
const RESTART_PRESENCE_FRESH_MS = 30_000

/** Of a pair the one whose address sorts later mends first: two repairs at once would undo each other. */
export const recoveryLead = (ownJid: string, theirJid: string): boolean => ownJid > theirJid

/** @param established the session was whole before */
export function peerRecoveryPlan(lead: boolean, established: boolean): 'wait' | 'ice-restart' | 'renegotiate' {
  if (!lead) return 'wait'
  return established ? 'ice-restart' : 'renegotiate'
}

/** What a member's new presence means for his session. */
export function peerPresenceAction(
  peer: Pick<
    PeerSession,
    'awaitingReturn' | 'state' | 'recovering' | 'direction' | 'jingleReady' | 'remoteSet' | 'initiateSentAt'
  >,
  now: number,
): 'follow' | 'reconnect' | 'none' {
  if (peer.awaitingReturn) return 'follow'
  const failed = peer.state === 'failed' && !peer.recovering
  const unheard = peer.direction === 'outgoing' && !peer.jingleReady && !peer.remoteSet && peer.initiateSentAt > 0
  return failed || (unheard && now - peer.initiateSentAt >= INITIATE_STALE_MS) ? 'reconnect' : 'none'
}

export function restartFailureAction(
  offline: boolean,
  timedOut = false,
  presenceFresh = true,
): 'defer' | 'await' | 'renegotiate' {
  if (offline) return 'defer'
  return timedOut && !presenceFresh ? 'await' : 'renegotiate'
}

export const senderMayRestart = (senderLeads: boolean, presenceAt: number | undefined, now: number): boolean =>
  senderLeads || (presenceAt !== undefined && now - presenceAt <= RESTART_PRESENCE_FRESH_MS)
