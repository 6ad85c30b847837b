import { DeliveryRefused } from '@/xmpp/outbox/outboxErrors'

/**
 * Over a WebSocket each stanza must arrive as one frame, or the server closes the line. Browsers keep a message whole
 * up to this size. What the program makes itself stays within.
 */
export const ONE_FRAME_BYTES = 65_536

/**
 * Between the two bounds a message is split now and then, and the next try mostly passes. This one never does. A
 * stanza that is repeated on a resumed line grows by its `delay`, and still fits into 128 KiB.
 */
export const LARGEST_STANZA_BYTES = 128_000

/** Nothing was written: the line would have been lost, and with every try again. */
export class StanzaTooLarge extends DeliveryRefused {
  override message = 'Слишком много для одного сообщения.'
}

export function refuseOversized(stanza: string): void {
  if (stanza.length * 3 <= LARGEST_STANZA_BYTES) return // no letter takes more
  if (new TextEncoder().encode(stanza).length > LARGEST_STANZA_BYTES) throw new StanzaTooLarge()
}
