import { writeItem } from '@/core/storedItem'
import { changeNotice } from '@/link/changeNotice'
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

const changes = changeNotice((tell) => {
  const takeChange = ({ key, newValue }: StorageEvent) => {
    if (key !== CHANGE_KEY || !newValue) return
    cache.delete(newValue)
    tell()
  }
  window.addEventListener('storage', takeChange)
  return () => window.removeEventListener('storage', takeChange)
})
/** The answer ends the subscription. */
export const onLinkPairChange = changes.subscribe
export const notifyLinkPairListeners = changes.tell

/** The contact's device that this one is paired with. */
export function getLinkPair(own: string, peer: string, number: string): PairedDevice | null {
  const scope = linkPairScope(own, number, peer)
  return (scope !== null && cache.get(scope)) || null
}

export const samePair = (a: PairedDevice | null | undefined, b: PairedDevice | null | undefined): boolean =>
  Boolean(a && b && a.id === b.id && a.fingerprint === b.fingerprint)

export const cachedPair = (scope: string): PairedDevice | null => cache.get(scope) ?? null

/** The contacts of all pairs under the prefix. */
export const pairedPeople = (prefix: string): string[] =>
  [...cache.keys()].filter((scope) => scope.startsWith(prefix)).map((scope) => scope.slice(prefix.length))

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

/** Tells every window of the program. */
export function broadcastLinkPairChange(scope: string): void {
  writeItem(CHANGE_KEY, scope) // if not, the other windows find out when they load their pairs
  writeItem(CHANGE_KEY, null)
  notifyLinkPairListeners()
}
