import { log } from '@/core/log/logger'
import type { EncryptFailReason } from '@/xmpp/ports'

/** Ends an encryption. The message is a finished sentence for the user. */
export class EncryptRefused extends Error {
  readonly reason: EncryptFailReason
  constructor(reason: EncryptFailReason, message: string) {
    super(message)
    this.reason = reason
  }
}

/** The list of the peer's devices changed, or grew old, while the text was prepared. */
export class DeviceListOutdated extends EncryptRefused {
  constructor(message: string) {
    super('no_devices', message)
  }
}

/** The peer's devices must be confirmed before a text may go. Lower folders know it by its name. */
export class OmemoRecipientTrustRequired extends Error {
  override name = 'OmemoRecipientTrustRequired'
  readonly peer: string
  constructor(peer: string) {
    super('Подтвердите отпечатки всех устройств собеседника перед отправкой.')
    this.peer = peer
  }
}

let last: { reason: EncryptFailReason; message: string } | null = null

/** Of the last refused text; none once another one began. */
export const getLastEncryptReason = (): EncryptFailReason | null => last?.reason ?? null
export const getLastEncryptError = (): string | null => last?.message ?? null

export const forgetLastRefusal = (): void => void (last = null)

export function failEncrypt(reason: EncryptFailReason, message: string): null {
  last = { reason, message }
  log.warn('omemo', 'encrypt refused', last)
  return null
}
