import type { Element } from '@/xmpp/client/createXmppClient'
import type { SealAnswer } from '@/xmpp/ports'

/** What the encryption answers when a message may be sent. */
export const sealAnswer = (...elements: Element[]): SealAnswer => ({ ok: true, elements, mayStillGo: () => true })
