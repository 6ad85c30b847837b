import type { Element } from '@xmpp/client-core'
import { encryption } from '@/xmpp/ports'

export const encryptedPayload = (message: Element): Element | undefined =>
  message.getChildren('encrypted').find((encrypted) => encrypted.getChild('payload'))

/**
 * A text that was never encrypted for this device won't open, however often it is read. Nor does one that this very
 * device sent, when the program died before it had saved how to read it again.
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
