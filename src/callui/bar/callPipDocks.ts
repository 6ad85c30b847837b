import { useSyncExternalStore } from 'react'
import { signal } from '@/core/signal'

/** Where a bar may go, in the order in which the places came. */
const docks = new Map<symbol, { element: HTMLElement; first: boolean }>()
const listeners = signal()

/** A place comes, or goes without an element. */
export function setCallPipDock(token: symbol, element: HTMLElement | null, first = false): void {
  if (element) docks.set(token, { element, first })
  else docks.delete(token)
  listeners.tell()
}

const subscribeCallPipDock = listeners.subscribe

function currentCallPipDock(): HTMLElement | undefined {
  const places = [...docks.values()]
  return (places.findLast(({ first }) => first) ?? places.at(-1))?.element
}

export const useCallPipDock = (): HTMLElement | undefined =>
  useSyncExternalStore(subscribeCallPipDock, currentCallPipDock)

/** Who shows a bar: the one-to-one call, or the call of a group. */
type CallPipReason = 'call' | 'room'

const reasons = new Set<CallPipReason>()

/** The style sheets make room for a bar while the root element is marked. */
export function markCallPip(reason: CallPipReason, shown: boolean): void {
  if (shown) reasons.add(reason)
  else reasons.delete(reason)
  if (typeof document === 'undefined') return
  if (reasons.size > 0) document.documentElement.dataset.callPip = '1'
  else delete document.documentElement.dataset.callPip
}
