import { childElements } from '@/core/elements'
import type { Element } from '@/xmpp/client/createXmppClient'

/** What the log may say about a stanza. The logger hides everything under `xml`, so it isn't even written out. */
export function describeStanzaForLog({ name, attrs, children }: Element) {
  return {
    name,
    attrs: 'password' in attrs ? { ...attrs, password: '***' } : { ...attrs },
    children: childElements({ children } as Element)
      .slice(0, 20)
      .map((child) => child.name),
    xml: '',
  }
}
