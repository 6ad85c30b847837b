import type { Element } from '@/xmpp/client/createXmppClient'

type Taker = (stanza: Element) => boolean

/** Offers the stanza to one after the other; the first that takes it ends the offer. */
export const takenBy = (takers: Readonly<Record<string, Taker>>, stanza: Element): boolean =>
  Object.values(takers).some((take) => take(stanza))
