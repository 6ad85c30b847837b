/*
 * XEP-0384: OMEMO Encryption, in its first form, with XEP-0380: Explicit Message Encryption and XEP-0334: Message
 * Processing Hints
 */

import { NS } from '@/core/namespaces'
import { FALLBACK_BODY } from '@/core/protocol/omemoElements'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

/** The message key as wrapped for one device. */
export interface DeviceKey {
  deviceId: number
  /** Whose device it is; in group messages only, where device ids alone could collide. */
  jid?: string
  prekey: boolean
  bodyB64: string
}

/** The OMEMO element of a message. Without a payload it only renews the sessions. */
export function encryptedElement(
  senderDevice: number,
  keys: readonly DeviceKey[],
  ivB64: string,
  payloadB64?: string,
): Element {
  const keyElements = keys.map(({ deviceId, jid, prekey, bodyB64 }) =>
    xml('key', { rid: String(deviceId), ...(jid && { jid }), ...(prekey && { prekey: 'true' }) }, bodyB64),
  )
  const header = xml('header', { sid: String(senderDevice) }, ...keyElements, xml('iv', {}, ivB64))
  return xml('encrypted', { xmlns: NS.OMEMO }, header, payloadB64 !== undefined && xml('payload', {}, payloadB64))
}

/** Asks the server to archive the message, although it has no readable text. */
export const storeHint = (): Element => xml('store', { xmlns: NS.HINTS })

/** What travels beside the encrypted element of a chat message. */
export const companionElements = (): Element[] => [
  xml('encryption', { xmlns: NS.EME, namespace: NS.OMEMO, name: 'OMEMO' }),
  xml('body', {}, FALLBACK_BODY),
  storeHint(),
]
