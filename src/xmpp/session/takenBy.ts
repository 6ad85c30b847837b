import type { Element } from '@/xmpp/client/createXmppClient'
import type { Taker } from '@/xmpp/ports'

/** Offers the stanza to one after the other; the first that takes it ends the offer. */
export function takenBy(takers: Iterable<Taker>, stanza: Element): boolean {
  for (const take of takers) if (take(stanza)) return true
  return false
}
