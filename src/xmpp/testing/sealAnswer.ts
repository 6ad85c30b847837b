import type { Element } from '@/xmpp/client/createXmppClient'
import type { SealAnswer } from '@/xmpp/ports'

/** What the encryption answers to a text that may go. */
export const sealAnswer = (...elements: Element[]): SealAnswer => ({ ok: true, elements, mayStillGo: () => true })
