import { bareJid } from '@/core/jid'
import { recordOf } from '@/core/json'
import { NS } from '@/core/namespaces'
import type { ElementTree } from '@/core/protocol/elementTree'
import { isControlNonce } from '@/core/protocol/controlPayload'
import { isCallJid } from '@/calls/sealing/callParties'

export const CALL_ENCRYPTED_NS = NS.CALL_ENCRYPTED
export const CABIN_VOICE_KEYS_NS = 'urn:tremzor:cabin-voice-keys:1'

export const CALL_SIGNAL_MAX_BYTES = 256 * 1024

/** What an encrypted call IQ holds: the Jingle element, and for whom, by whom and when it was made. */
export interface CallEnvelope {
  v: 1
  type: 'set' | 'result'
  /** Of the IQ; of a reply, that of the request. */
  id: string
  /** The sender's full JID. */
  sender: string
  /** The recipient's account. */
  recipient: string
  /** The address that the IQ was sent to: in a room, a place there. */
  routeTo: string
  issuedAt: number
  nonce: string
  jingle: ElementTree
  /** Encrypted for one device, with the keys that it gave out in a cabin. */
  cabinKeys?: true
}

/** Ids of IQs and envelopes. */
export const isCallToken = (token: unknown): token is string =>
  typeof token === 'string' && /^[^\s\p{Cc}]{1,256}$/u.test(token)

/** Whether decrypted JSON is an envelope of this type from that account to ours. Its `jingle` isn't checked. */
export function isEnvelopeFor(
  value: unknown,
  type: string | undefined,
  sender: string,
  recipient: string,
): value is CallEnvelope {
  const claimed: Partial<Record<keyof CallEnvelope, unknown>> = recordOf(value)
  return (
    claimed.v === 1 &&
    claimed.type === type &&
    isCallJid(claimed.sender) &&
    bareJid(claimed.sender) === sender &&
    isCallJid(claimed.recipient) &&
    bareJid(claimed.recipient) === recipient &&
    isCallJid(claimed.routeTo) &&
    Number.isFinite(claimed.issuedAt) &&
    isControlNonce(claimed.nonce)
  )
}
