import { perAccount } from '@/core/account/perAccount'
import { keptDatabase } from '@/core/keptDatabase'
import { recordOf } from '@/core/json'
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

const known = (account: string): Promise<ReadonlyMap<string, unknown>> =>
  (read().keys ??= readAll(account).catch((error: unknown) => {
    log.warn('omemo', 'old text keys not read', error)
    return new Map<string, unknown>()
  }))

export const oldTextKey = async (account: string, address: string): Promise<CachedPayloadKey | null> =>
  readPayloadKey((await known(account)).get(address))

/** All of them, for a backup. */
export const oldTextKeys = async (account: string): Promise<Record<string, unknown>> =>
  Object.fromEntries(await known(account))

/**
 * Takes those of a backup, and what its cache had: beside the keys of a page that is in use there is no room for it. They
 * stand before the page's own ones, the last of which tells where to go on.
 */
export async function takeTextKeys(
  account: string,
  oldTexts: Readonly<Record<string, unknown>>,
  { keycache, keycacheOrder }: OmemoSnapshot,
): Promise<void> {
  try {
    const here = await known(account)
    const keys = Object.entries({ ...oldTexts, ...recordOf(keycache) }).filter(([address]) => !here.has(address))
    const sealed = keys.length > 0 && (await sealSnapshot(account, Object.fromEntries(keys)))
    const last = Array.isArray(keycacheOrder) ? String(keycacheOrder.at(-1) ?? '') : ''
    if (sealed) await (await openDatabase()).put('keys', sealed, [account, -Date.now(), last])
    read().keys = undefined
  } catch (error) {
    log.warn('omemo', 'old text keys of the backup not kept', error)
  }
}
