import type { EncryptFailReason, EncryptRefusal } from '@/xmpp/ports'

/** Encryption refused. The message is a finished sentence for the user. */
export class EncryptRefused extends Error implements EncryptRefusal {
  readonly reason: EncryptFailReason
  constructor(reason: EncryptFailReason, message: string) {
    super(message)
    this.reason = reason
  }
}

/** The list of the peer's devices changed, or grew old, while the message was prepared. */
export class DeviceListOutdated extends EncryptRefused {
  constructor(message: string) {
    super('no_devices', message)
  }
}

/** The peer's devices must be confirmed before a message may go. */
export class OmemoRecipientTrustRequired extends Error {
  override name = 'OmemoRecipientTrustRequired'
  readonly peer: string
  constructor(peer: string) {
    super('Подтвердите отпечатки всех устройств собеседника перед отправкой.')
    this.peer = peer
  }
}
