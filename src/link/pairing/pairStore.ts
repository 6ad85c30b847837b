import { keptDatabase } from '@/core/keptDatabase'
import { referenceNow, refreshReferenceClock } from '@/core/window/referenceClock'
import {
  broadcastLinkPairChange,
  cacheLinkPair,
  notifyLinkPairListeners,
  replaceCachedPairs,
} from '@/link/pairing/pairCache'
import { linkPairScope, linkScopePrefix } from '@/link/pairing/pairScope'

/** One pairing of this device with a contact's. It has no end of its own. */
export interface LinkPair {
  peerId: string
  /** The same on both devices. */
  fingerprint: string
  /** When the code that it came from can't be accepted any more. */
  expiresAt: number
  /** Keys that nobody can read out: one encrypts, the other opens. */
  outgoing: CryptoKey
  incoming: CryptoKey
  /** The ids of opened frames, each until the time when it is too old to come again. */
  seen: [id: string, until: number][]
}

interface LinkPairRecord {
  pair?: LinkPair
  /** Fingerprints of former pairs, while their code could still be accepted. */
  retired?: [fingerprint: string, until: number][]
}

const STORE = 'pairs'
const openLinkPairDb = keptDatabase('tremzor-paired-link-v1', (database) => database.createObjectStore(STORE))

/** All times that two devices compare go by the reference clock: a question that is under way is waited for. */
export const awaitReferenceClock = async (): Promise<void> => refreshReferenceClock()

export const readLinkPairRecord = async (scope: string): Promise<LinkPairRecord | undefined> =>
  (await openLinkPairDb()).get(STORE, scope)

/**
 * Replaces a record by what `change` makes of it, and no other window comes in between. Where `change` answers nothing,
 * the record stays, and the answer is false.
 */
export async function updateLinkPairRecord(
  scope: string,
  change: (record: LinkPairRecord) => LinkPairRecord | undefined,
): Promise<boolean> {
  const { store, done } = (await openLinkPairDb()).transaction(STORE, 'readwrite')
  const replace = async () => {
    const changed = change(((await store.get(scope)) as LinkPairRecord | undefined) ?? {})
    if (changed) await store.put(changed, scope)
    return Boolean(changed)
  }
  const [wrote] = await Promise.all([replace(), done])
  return wrote
}

/** Takes a new pair, unless there is one already or its code was used before. */
export async function storeLinkPair(scope: string, pair: LinkPair): Promise<void> {
  const stored = await updateLinkPairRecord(scope, (record) => {
    const now = referenceNow()
    const retired = (record.retired ?? []).filter(([, until]) => until > now)
    const used = retired.some(([fingerprint]) => fingerprint === pair.fingerprint)
    return record.pair || pair.expiresAt <= now || used ? undefined : { pair, retired }
  })
  if (!stored) throw new Error('Уже связанное устройство или недействительный код Линка')
  cacheLinkPair(scope, pair)
  broadcastLinkPairChange(scope)
}

/** Breaks the pair on this device. The contact isn't told. */
export async function revokeLinkPair(own: string, number: string, peer: string): Promise<void> {
  const scope = linkPairScope(own, number, peer)
  if (!scope) return
  const revoked = await updateLinkPairRecord(scope, ({ pair, retired = [] }) => {
    if (!pair) return undefined
    const now = referenceNow()
    const former: [string, number][] = [...retired, [pair.fingerprint, pair.expiresAt]]
    return { retired: former.filter(([, until]) => until > now) }
  })
  if (!revoked) return
  cacheLinkPair(scope, undefined)
  broadcastLinkPairChange(scope)
}

async function readPairs(prefix: string): Promise<[string, LinkPair][]> {
  const range = IDBKeyRange.bound(prefix, `${prefix}\uFFFF`)
  const { store } = (await openLinkPairDb()).transaction(STORE)
  const [scopes, records] = await Promise.all([store.getAllKeys(range), store.getAll(range)])
  return (records as LinkPairRecord[]).flatMap(({ pair }, index) => (pair ? [[scopes[index] as string, pair]] : []))
}

/** Lets screens and checks know the pairs of this device. Those known before stay until that is settled. */
export async function loadLinkPairs(own: string, number: string): Promise<void> {
  const prefix = linkScopePrefix(own, number)
  if (!prefix) return
  const reading = readPairs(prefix)
  replaceCachedPairs(prefix, await reading.catch(() => []))
  notifyLinkPairListeners()
  await reading // whoever asked hears that they couldn't be read
}
