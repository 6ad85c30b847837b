import type { CachedPayloadKey } from './protocol'
import type { SnapshotKeyStore } from './snapshotKeyStore'
import { isRecord } from '@/core/json'

const payloadKeyCacheLimit = 8000
/**
 * So many of one's own texts stay when those of others come: 280 a day for the week in which an own text with an unknown
 * key means that another device has this one's keys.
 */
const OWN_KEPT = 2000

/** Changed in place, since copying thousands of entries for every message would take longer than the message. */
function readCache(store: SnapshotKeyStore): { cache: Record<string, unknown> | undefined; order: string[] } {
  const cache = store.get('keycache')
  const order = store.get('keycacheOrder')
  return {
    cache: isRecord(cache) ? cache : undefined,
    order: Array.isArray(order) ? (order as string[]) : [],
  }
}

export function readPayloadKey(stored: unknown): CachedPayloadKey | null {
  if (typeof stored !== 'string') return null
  const [keyB64, messageDigest] = stored.split('#', 2)
  return { keyB64: keyB64!, ...(messageDigest && { messageDigest }) }
}

export function getCachedPayloadKey(store: SnapshotKeyStore, address: string): CachedPayloadKey | null {
  const { cache } = readCache(store)
  return cache && Object.hasOwn(cache, address) ? readPayloadKey(cache[address]) : null
}

/** The addresses that came first go first; writing one again doesn't move it. */
export function putCachedPayloadKey(
  store: SnapshotKeyStore,
  address: string,
  { keyB64, messageDigest }: CachedPayloadKey,
): void {
  const { cache = {}, order } = readCache(store)
  const set = (name: string, value: unknown): void => {
    const before = cache[name]
    store.onRollback(() => (before === undefined ? delete cache[name] : (cache[name] = before)))
    if (value === undefined) delete cache[name]
    else cache[name] = value
  }

  const kept = [...order]
  if (!Object.hasOwn(cache, address)) kept.push(address)
  set(address, messageDigest ? `${keyB64}#${messageDigest}` : keyB64)
  const isOwn = (each: string) => !String(cache[each]).includes('#')
  while (kept.length > payloadKeyCacheLimit) {
    const place = kept.findIndex((each, before) => before === OWN_KEPT || !isOwn(each))
    set(kept.splice(place === OWN_KEPT ? 0 : place, 1)[0]!, undefined)
  }
  store.put('keycache', cache)
  store.put('keycacheOrder', kept)
}
