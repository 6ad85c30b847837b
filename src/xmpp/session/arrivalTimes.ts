import type { Element } from '@/xmpp/client/createXmppClient'

/** When messages arrived, by `performance.now()`. */
const arrivals = new WeakMap<Element, number>()

/** `at`: when the encrypted message arrived from which this one was decrypted. */
export const noteArrival = (message: Element, at = performance.now()): void => void arrivals.set(message, at)

/** When an encrypted message arrived. Decrypting it can take longer than its way here. */
export const arrivedAt = (message: Element): number => arrivals.get(message) ?? performance.now()
