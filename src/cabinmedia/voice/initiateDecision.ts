import type { PeerSession } from '@/cabinmedia/voice/peerSession'

/**
 * Whether a member's offer takes the place of our session with him. When two call each other at once, both sides must
 * come to the same answer: the offer of the one whose address sorts later stays. `enteredAt`: when he entered the call;
 * whoever came back after our offer left never saw it.
 */
export function initiateDecision(
  existing: Pick<PeerSession, 'direction' | 'remoteSet' | 'state' | 'jingleReady' | 'initiateSentAt'> | undefined,
  ownJid: string,
  theirJid: string,
  enteredAt: number,
): 'accept' | 'decline' {
  if (!existing || existing.direction === 'incoming' || existing.remoteSet || existing.state === 'failed')
    return 'accept'
  const { jingleReady, initiateSentAt } = existing
  const neverSawOurs = !jingleReady && initiateSentAt > 0 && enteredAt > initiateSentAt
  return neverSawOurs || ownJid < theirJid ? 'accept' : 'decline'
}
