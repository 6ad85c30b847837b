/** Encryption is impossible now. The message is a finished sentence for the user. */
export class TextOmemoUnavailable extends Error {}

/** No recipient has published keys, or none is allowed yet. Neither the message nor the user is at fault. */
export class NoReadersYet extends TextOmemoUnavailable {}

export class KeysNotLoaded extends TextOmemoUnavailable {}

/** Nobody answered who reads the message, as in a tunnel. That says nothing about his keys: the user isn't asked. */
export class NoAnswerAboutKeys extends Error {}

/**
 * The keys can't be saved, so nothing is encrypted. Encryption itself works: the user isn't offered to send
 * unencrypted.
 */
export class KeysNotSaved extends Error {
  constructor() {
    super('Проверьте место на диске.')
  }
}

/** The recipient's devices wait for a trust decision. */
export class TextOmemoTrustRequired extends TextOmemoUnavailable {}

/**
 * The stanza was written, but the server never confirmed it. Counts as an attempt even when the connection is lost: a
 * server that rejects a stanza may close the connection, and the stanza would be sent for ever.
 */
export class DeliveryUnconfirmed extends Error {
  constructor() {
    super('Подключение изменилось. Повторим отправку.')
  }
}

/** The server or the room returned the stanza: sending it again automatically would end the same way. */
export class DeliveryRefused extends Error {}

/** Nobody keeps it for the recipient, who is away. */
export class ReaderAway extends Error {}

/** The server can't store the stanza now. Nobody got it, and it will be accepted once there is room again. */
export class ServerFull extends Error {
  constructor() {
    super('На сервере нет места.')
  }
}

/**
 * The connection was lost before the message was written. The next one starts afresh, and the attempt doesn't count.
 */
export class ConnectionChanged extends Error {
  constructor() {
    super('Подключение изменилось. Повторим отправку.')
  }
}

/** Another tab has the account's keys. The message is a finished sentence for the user. */
export class KeysElsewhere extends Error {}
