import { connectByNumber } from '@/link/session/connectByNumber'
import { connectToContact, connectTrusted } from '@/link/session/connectToComputer'
import { connectToContactDevice } from '@/link/session/connectToDevice'
import { getLinkSession } from '@/link/session/sessionState'
import { password } from '@/link/session/sessionWork'

/** Asks again as before, once a session was lost for good. Null, or what is wrong. */
export function retryLinkRequest(): string | null {
  const { phase, caller, trusted, peer, peerId, peerKind } = getLinkSession()
  if (phase !== 'ask') return 'Повторять нечего'
  if (caller && trusted) return connectTrusted(peer, peerId)
  if (caller && password.last && peerId) return connectByNumber(peerId, password.last, true)
  if (caller && peerKind === 'windows' && peerId) return connectToContact(peer, peerId)
  return connectToContactDevice(peer, true, peerKind)
}
