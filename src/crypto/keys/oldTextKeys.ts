import { perAccount } from '@/core/account/perAccount'
import { keptDatabase } from '@/core/keptDatabase'
import { log } from '@/core/log/logger'
import { readPayloadKey } from '@/crypto/worker/payloadKeyCache'
import type { CachedPayloadKey, OmemoSnapshot } from '@/crypto/worker/protocol'
import { openSnapshot, sealSnapshot, type SealedOmemoSnapshot } from './sealedSnapshot'

/*
 * A page without a local history reads its texts from the archive, with the keys that the worker has cached. Those are
 * 8000, as all of them are saved with each message: a busy group would push a quiet chat out within three months. So
 * they are also written down for good, a thousand at a time.
 */

const TOGETHER = 1000

const openDatabase = keptDatabase('tremzorchat-text-keys', (database) => database.createObjectStore('keys'))

const read = perAccount((): { keys?: Promise<ReadonlyMap<string, unknown>> } => ({}))

/** Followed by a number, and the address of the last key. */
const ofAccount = (account: string) => IDBKeyRange.bound([account], [account, []])

/** To be called now and then: the cache has room for seven times as many until the next time. */
export async function keepTextKeys(account: string, { keycache, keycacheOrder }: OmemoSnapshot): Promise<void> {
  const database = await openDatabase()
  const written = (await database.getAllKeys('keys', ofAccount(account))) as [string, number, string][]
  const order = Array.isArray(keycacheOrder) ? (keycacheOrder as string[]) : []
  const fresh = order.slice(order.indexOf(written.at(-1)?.[2] ?? '') + 1)
  if (fresh.length < TOGETHER) return
  const keys = keycache as Readonly<Record<string, unknown>>
  const sealed = await sealSnapshot(account, Object.fromEntries(fresh.map((address) => [address, keys[address]])))
  if (sealed) await database.put('keys', sealed, [account, written.length, fresh.at(-1)!])
  read().keys = undefined
}

async function readAll(account: string): Promise<ReadonlyMap<string, unknown>> {
  const sealed = (await (await openDatabase()).getAll('keys', ofAccount(account))) as SealedOmemoSnapshot[]
  // One of them may be damaged.
  const opened = await Promise.all(sealed.map((keys) => openSnapshot(account, keys).catch(() => undefined)))
  return new Map(opened.flatMap((keys) => Object.entries(keys ?? {})))
}

export async function oldTextKey(account: string, address: string): Promise<CachedPayloadKey | null> {
  const state = read()
  state.keys ??= readAll(account).catch((error: unknown) => {
    log.warn('omemo', 'old text keys not read', error)
    return new Map<string, unknown>()
  })
  return readPayloadKey((await state.keys).get(address))
}
