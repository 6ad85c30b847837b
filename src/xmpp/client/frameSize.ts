import { DeliveryRefused } from '@/xmpp/outbox/outboxErrors'

/**
 * Over a WebSocket each stanza must arrive as one frame, or the server closes the connection. Browsers don't split a
 * message up to this size. Everything that the program itself creates stays within it.
 */
export const ONE_FRAME_BYTES = 65_536

/**
 * Between the two limits a message is sometimes split, and the next try mostly succeeds. Above this one it is always
 * split. A stanza that is repeated on a resumed connection grows by its `delay`, and still fits into 128 KiB.
 */
const LARGEST_STANZA_BYTES = 128_000

/** The stanza was too large and wasn't written: it would have cost the connection, at every try again. */
export class StanzaTooLarge extends DeliveryRefused {
  override message = 'Слишком много для одного сообщения.'
}

/** The keys of a group's devices fill it, however short the text is: about 165 people with two or three devices each. */
class TooManyDevices extends StanzaTooLarge {
  override message = 'У участников слишком много устройств: ключи для всех не помещаются в одно сообщение.'
}

const isOversized = (stanza: string): boolean =>
  stanza.length * 3 > LARGEST_STANZA_BYTES && // no character takes more than three bytes
  new TextEncoder().encode(stanza).length > LARGEST_STANZA_BYTES

export function refuseOversized(stanza: string): void {
  if (!isOversized(stanza)) return
  const withoutKeys = stanza.replaceAll(/<key [^<]*<\/key>/g, '')
  throw isOversized(withoutKeys) ? new StanzaTooLarge() : new TooManyDevices()
}
