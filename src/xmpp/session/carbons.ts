/* XEP-0280: Message Carbons */

import { bareJid } from '@/core/jid'
import { NS } from '@/core/namespaces'
import type { Element } from '@/xmpp/client/createXmppClient'

/** A message that another device of the account sent or received, as the server copied it to this one. */
interface Carbon {
  message: Element
  direction: 'sent' | 'received'
}

export const hasCarbon = (message: Element): boolean =>
  Boolean(message.getChild('received', NS.CARBONS) ?? message.getChild('sent', NS.CARBONS))

/** The copied message; null unless the own server vouches for it. Anyone could send such an element. */
export function unwrapCarbon(message: Element, ownJid: string | null | undefined): Carbon | null {
  const own = bareJid(ownJid)
  const received = message.getChild('received', NS.CARBONS)
  const sent = message.getChild('sent', NS.CARBONS)
  if (!own || Boolean(received) === Boolean(sent)) return null
  const { from, to } = message.attrs
  if (from?.toLowerCase() !== own || (to && bareJid(to) !== own)) return null
  const inner = (received ?? sent)!.getChild('forwarded', NS.FORWARD)?.getChild('message')
  if (!inner || bareJid(sent ? inner.attrs.from : inner.attrs.to) !== own) return null
  return { message: inner, direction: sent ? 'sent' : 'received' }
}
