import { linkPairScope } from '@/link/pairing/pairScope'

/** What screens and checks know of a pair. A pair made anew has another fingerprint. */
export interface PairedDevice {
  /** The number of the contact's device. */
  readonly id: number
  readonly fingerprint: string
}

/** Other windows hear of a changed pair through this. */
const CHANGE_KEY = 'tremzor:link-pair-change'

const cache = new Map<string, PairedDevice>()
const listeners = new Set<() => void>()

/** The contact's device that this one is paired with. */
export function getLinkPair(own: string, peer: string, number: string): PairedDevice | null {
  const scope = linkPairScope(own, number, peer)
  return (scope !== null && cache.get(scope)) || null
}

export const samePair = (a: PairedDevice | null | undefined, b: PairedDevice | null | undefined): boolean =>
  Boolean(a && b && a.id === b.id && a.fingerprint === b.fingerprint)

export const cachedPair = (scope: string): PairedDevice | null => cache.get(scope) ?? null

/** Without a pair the contact's device isn't known any more. */
export function cacheLinkPair(scope: string, pair: { peerId: string; fingerprint: string } | undefined): void {
  if (pair) cache.set(scope, Object.freeze({ id: Number(pair.peerId), fingerprint: pair.fingerprint }))
  else cache.delete(scope)
}

/** Puts what was read in the place of all that the cache had under the prefix. */
export function replaceCachedPairs(prefix: string, pairs: Iterable<[string, { peerId: string; fingerprint: string }]>) {
  for (const scope of cache.keys()) if (scope.startsWith(prefix)) cache.delete(scope)
  for (const [scope, pair] of pairs) cacheLinkPair(scope, pair)
}

export function notifyLinkPairListeners(): void {
  for (const listener of listeners) {
    try {
      listener()
    } catch {
      // one screen's failure must not keep the news from the session
    }
  }
}

/** Tells every window of the program. */
export function broadcastLinkPairChange(scope: string): void {
  try {
    localStorage.setItem(CHANGE_KEY, scope)
    localStorage.removeItem(CHANGE_KEY)
  } catch {
    // the other windows find out when they load their pairs
  }
  notifyLinkPairListeners()
}

function takeChange({ key, newValue }: StorageEvent): void {
  if (key !== CHANGE_KEY || !newValue) return
  cache.delete(newValue)
  notifyLinkPairListeners()
}

/** The answer ends the subscription. */
export function onLinkPairChange(listener: () => void): () => void {
  if (!listeners.size) window.addEventListener('storage', takeChange)
  listeners.add(listener)
  return () => {
    if (listeners.delete(listener) && !listeners.size) window.removeEventListener('storage', takeChange)
  }
}
