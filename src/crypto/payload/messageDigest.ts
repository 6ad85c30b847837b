import { toHex } from '@/core/bytes'
import type { Element } from '@/xmpp/client/createXmppClient'
import { originId } from '@/xmpp/receiving/messageElement'

/** Tells messages apart in the payload-key cache: 64 bits of a hash of the sender's message id. */
export async function messageDigest(message: Element): Promise<string | undefined> {
  const id = originId(message) ?? message.attrs.id
  if (!id) return undefined
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(id))
  return toHex(new Uint8Array(digest, 0, 8))
}
