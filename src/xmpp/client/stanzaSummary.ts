import { childElements } from '@/core/elements'
import type { Element } from '@/xmpp/client/createXmppClient'

/**
 * What the log may say about a stanza. The logger hides everything under `xml`, so the content isn't even serialised.
 */
export const describeStanzaForLog = (stanza: Element) => ({
  name: stanza.name,
  attrs: { ...stanza.attrs, ...('password' in stanza.attrs && { password: '***' }) },
  children: childElements(stanza)
    .slice(0, 20)
    .map(({ name }) => name),
  xml: '',
})
