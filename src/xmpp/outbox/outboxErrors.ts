/** Encryption is impossible now. The message is a finished sentence for the user. */
export class TextOmemoUnavailable extends Error {}

/** Nobody has keys to read it, or may read it yet. It isn't the text's fault, nor the user's. */
export class NoReadersYet extends TextOmemoUnavailable {}

/** The keys haven't opened, or not yet. */
export class KeysClosed extends TextOmemoUnavailable {}

/** The keys can't be saved, so nothing is sealed. Encryption itself works: nobody is offered to send in the clear. */
export class KeysNotSaved extends Error {
  constructor() {
    super('Проверьте место на диске.')
  }
}

/** The user hasn't confirmed any device of this member of a group yet, and nobody is left out. */
export class MemberUnconfirmed extends TextOmemoUnavailable {
  readonly member: string
  constructor(message: string, member: string) {
    super(message)
    this.member = member
  }
}

/** The recipient's devices wait for a trust decision. */
export class TextOmemoTrustRequired extends TextOmemoUnavailable {}

/**
 * The stanza was written, but the server never said that it has it. Counts as an attempt even when the line is
 * down: a stanza that the server refuses closes the connection, and would otherwise go out for ever.
 */
export class DeliveryUnconfirmed extends Error {
  constructor() {
    super('Подключение изменилось. Повторим отправку.')
  }
}

/** The server or the room gave the stanza back: sending it again by itself would end the same way. */
export class DeliveryRefused extends Error {}

/** The server can't keep the stanza now. Nobody got it, and once there is room again it goes through. */
export class ServerFull extends Error {
  constructor() {
    super('На сервере нет места.')
  }
}

/** The connection went away before the text was written. The next one starts afresh, without a counted attempt. */
export class ConnectionChanged extends Error {
  constructor() {
    super('Подключение изменилось. Повторим отправку.')
  }
}

/** Another tab has the account's keys. The message is a finished sentence for the user. */
export class KeysElsewhere extends Error {}
