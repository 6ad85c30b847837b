import { readStoredList, keepStoredList } from '@/core/storedList'
import { notifyLinkPairListeners } from '@/link/pairing/pairCache'

/* A code links this device at once, and the other one when somebody there accepts it. Until then the pair may be a typo. */

const KEY = 'tremzor.linkAwaited'
const KEPT = 50

/** Nothing has come from the other device yet. Pairs of earlier versions count as answered. */
export const isPairAwaited = (pair: { fingerprint: string } | null): boolean =>
  pair !== null && readStoredList(KEY).includes(pair.fingerprint)

export function awaitPair({ fingerprint }: { fingerprint: string }): void {
  keepStoredList(KEY, [...readStoredList(KEY), fingerprint].slice(-KEPT))
  notifyLinkPairListeners()
}

export function notePairAnswered({ fingerprint }: { fingerprint: string }): void {
  const awaited = readStoredList(KEY)
  if (!awaited.includes(fingerprint)) return
  keepStoredList(
    KEY,
    awaited.filter((other) => other !== fingerprint),
  )
  notifyLinkPairListeners()
}
