import type { Element } from '@/xmpp/client/createXmppClient'

/** By `performance.now()`. */
const arrivals = new WeakMap<Element, number>()

/** `at`: the message was opened from one that came then. */
export const noteArrival = (message: Element, at = performance.now()): void => void arrivals.set(message, at)

/** When a sealed message came in, before it was opened: that can take longer than the way here. */
export const arrivedAt = (message: Element): number => arrivals.get(message) ?? performance.now()
