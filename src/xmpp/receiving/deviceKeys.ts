import type { Element } from '@xmpp/client-core'
import { encryption } from '@/xmpp/ports'
import { CONSUMED, type NotShown } from '@/xmpp/receiving/parsedMessage'

export const encryptedPayload = (message: Element): Element | undefined =>
  message.getChildren('encrypted').find((encrypted) => encrypted.getChild('payload'))

/**
 * False for a message that can never be decrypted here: it wasn't encrypted for this device, or this device sent it and
 * the program died before saving its own key.
 */
export function hasKeyForThisDevice(message: Element): boolean {
  const deviceId = encryption.getDeviceId()
  const header = encryptedPayload(message)?.getChild('header')
  const keys = header?.getChildren('key') ?? []
  return (
    deviceId === null ||
    (header?.attrs.sid !== String(deviceId) && keys.some((key) => key.attrs.rid === String(deviceId)))
  )
}

/** The result for a message with nothing to show now. One that was encrypted for this device may be readable later. */
export const nothingYet = (message: Element): NotShown =>
  encryptedPayload(message) && hasKeyForThisDevice(message) ? { kind: 'blocked' } : CONSUMED
