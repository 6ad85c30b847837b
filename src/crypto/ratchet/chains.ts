import { toBinaryString, type Bytes } from '@/core/bytes'
import { Curve } from './curve'
import { legacyOmemoProfile } from './legacyProfile'
import { hkdf, hmacSha256 } from './primitives'
import { ChainKind, sendingChain, type Chain, type SessionState } from './sessionRecord'

const maxCounterJump = 2000
const skippedKeyWindow = 1000

const SEED = Uint8Array.of(1)
const NEXT_KEY = Uint8Array.of(2)

/** Derives message key seeds up to and including the counter. */
export function advanceChain(chain: Chain, counter: number): void {
  const { chainKey, messageKeys } = chain
  if (counter - chainKey.counter > maxCounterJump) throw new Error('Over 2000 messages into the future!')
  while (chainKey.counter < counter) {
    if (!chainKey.key) throw new Error('Got invalid request to extend chain after it was already closed')
    chainKey.counter += 1
    messageKeys.set(chainKey.counter, hmacSha256(chainKey.key, SEED))
    chainKey.key = hmacSha256(chainKey.key, NEXT_KEY)
    messageKeys.delete(chainKey.counter - skippedKeyWindow)
  }
}

/** A root step: begins the chain that our current ratchet key and the remote one agree on. */
export async function deriveChain(
  session: SessionState,
  remoteKey: Bytes,
  chainType: Chain['chainType'],
): Promise<void> {
  const ratchet = session.currentRatchet
  const { pubKey, privKey } = ratchet.ephemeralKeyPair
  const secret = await Curve.ECDHE(remoteKey, privKey)
  const [rootKey, key] = hkdf(secret, ratchet.rootKey, legacyOmemoProfile.rootChainInfo)
  const chainName = toBinaryString(chainType === ChainKind.SENDING ? pubKey : remoteKey)
  session.chains.set(chainName, { chainType, chainKey: { counter: -1, key }, messageKeys: new Map() })
  ratchet.rootKey = rootKey
}

/**
 * Follows the other side to its new ratchet key: closes its previous chain and begins the one that reads the message.
 * Our own answer to the step is `stepSending`, once the message proved genuine.
 */
export async function stepReceiving(session: SessionState, remoteKey: Bytes, previousCounter: number): Promise<void> {
  console.debug('New remote ephemeral key')
  const { lastRemoteEphemeralKey } = session.currentRatchet
  const previous = session.chains.get(toBinaryString(lastRemoteEphemeralKey))
  if (previous) {
    advanceChain(previous, previousCounter)
    delete previous.chainKey.key
    session.oldRatchetList.push({ added: Date.now(), ephemeralKey: lastRemoteEphemeralKey })
  }
  await deriveChain(session, remoteKey, ChainKind.RECEIVING)
}

/**
 * Takes a new ratchet key of our own and begins its sending chain in place of the old one. `unused`: how many keys of
 * the old one no message used; the other side would wait for them.
 */
export async function stepSending(session: SessionState, remoteKey: Bytes, unused: number): Promise<void> {
  const ratchet = session.currentRatchet
  const sending = sendingChain(session)
  if (sending) {
    ratchet.previousCounter = Math.max(0, sending.chainKey.counter - unused)
    session.chains.delete(toBinaryString(ratchet.ephemeralKeyPair.pubKey))
  }
  ratchet.ephemeralKeyPair = await Curve.generateKeyPair()
  await deriveChain(session, remoteKey, ChainKind.SENDING)
  ratchet.lastRemoteEphemeralKey = remoteKey
}
