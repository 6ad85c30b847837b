import { type Bytes, toBase64Url, toHex } from '@/core/bytes'
import type { LinkPair } from '@/link/pairing/pairStore'

import { PAIRED_LINK_NS } from '@/link/frames/pairedMessage'

/** The bare JID and the device number: one end of a pair, in the form that goes into the keys. */
export type LinkParty = [jid: string, number: string]

/** The bytes that both devices, and every version of them, make of the same values. */
export const compactJson = (...values: unknown[]): Bytes => new TextEncoder().encode(JSON.stringify(values))

const sha256 = async (bytes: Bytes) => new Uint8Array(await crypto.subtle.digest('SHA-256', bytes))

/**
 * One device's half of a pair, from the secret in its code: a key for each direction, and the fingerprint that both
 * halves share. `self` is the sender on the device that made the code and the receiver on the one that accepts it.
 */
export async function deriveLinkPair(
  seed: Bytes,
  sender: LinkParty,
  receiver: LinkParty,
  expiresAt: number,
  self: LinkParty,
): Promise<LinkPair> {
  const peer = self === sender ? receiver : sender
  const secret = await crypto.subtle.importKey('raw', seed, 'HKDF', false, ['deriveKey'])
  const fingerprint = sha256(compactJson(PAIRED_LINK_NS, 'pair', sender, receiver, expiresAt, toBase64Url(seed)))
  const salt = await sha256(compactJson(PAIRED_LINK_NS, sender, receiver, expiresAt))
  const key = (from: LinkParty, to: LinkParty, usage: KeyUsage) =>
    crypto.subtle.deriveKey(
      { name: 'HKDF', hash: 'SHA-256', salt, info: compactJson(PAIRED_LINK_NS, 'direction', from, to) },
      secret,
      { name: 'AES-GCM', length: 256 },
      false,
      [usage],
    )
  const [outgoing, incoming] = await Promise.all([key(self, peer, 'encrypt'), key(peer, self, 'decrypt')])
  return { peerId: peer[1], fingerprint: toHex(await fingerprint), expiresAt, outgoing, incoming, seen: [] }
}
