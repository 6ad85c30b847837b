import { bareJid } from '@/core/jid'
import { recordOf } from '@/core/json'
import { log } from '@/core/log/logger'
import { withoutSendingChains } from '@/crypto/ratchet/withoutSendingChains'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { commitSnapshot, isHydratedFor, markHydrated, ownBrowserStores, resetWorker } from './accountKeys'
import { replaceBrowserIdentity } from './browserStores'
import { oldTextKeys, takeTextKeys } from './oldTextKeys'
import { noteReplacement } from './restoreNote'
import { sealSnapshot } from './sealedSnapshot'
import { hasDeviceIdentity, snapshotHasIdentity } from './snapshotFacts'
import { dropPendingSnapshot, flushOmemoNow, persistDurableNow, stampSnapshotSeq } from './snapshotFlush'
import { everythingStored, hasShellStore, loadDurableSnapshot } from './snapshotStores'
import { currentGeneration, runWorkerOperation, workerRequest } from './workerClient'

/** Earlier versions restore these files too: they drop what has this name from the keys. */
const OLD_TEXTS = 'devices:oldTexts'

/** The account's current keys for a backup file; none before this device has any. */
export async function exportIdentitySnapshot(account: string): Promise<OmemoSnapshot | null> {
  const owner = bareJid(account)
  const keys = await currentKeys(owner)
  return keys && { ...keys, [OLD_TEXTS]: await oldTextKeys(owner) }
}

async function currentKeys(owner: string): Promise<OmemoSnapshot | null> {
  await flushOmemoNow()
  if (isHydratedFor(owner)) {
    try {
      const current = await runWorkerOperation(async () => {
        const snapshot = isHydratedFor(owner) ? await workerRequest({ op: 'dumpSnapshot' }) : null
        if (!hasDeviceIdentity(snapshot)) return null
        await commitSnapshot(owner, snapshot)
        return snapshot
      })
      if (current) return current
    } catch (error) {
      log.warn('omemo', 'dump for backup failed', { account: owner, error })
    }
  }
  const stored = await loadDurableSnapshot(owner)
  return hasDeviceIdentity(stored) ? stored : null
}

/** Makes a backup's keys the account's keys on this device. When they can't be stored, the old ones stay in force. */
export async function restoreIdentitySnapshot(account: string, snapshot: unknown): Promise<void> {
  const owner = bareJid(account)
  if (!owner || !snapshotHasIdentity(snapshot)) throw new Error('OMEMO restore has no valid identity')
  const { [OLD_TEXTS]: oldTexts, ...keys } = snapshot
  await takeTextKeys(owner, recordOf(oldTexts), keys)
  await replaceKeys(owner, withoutSendingChains(keys), { isLeft: true })
}

/** Gives this device keys of its own, while another one goes on with those that it had. */
export const renewIdentity = (account: string): Promise<void> => replaceKeys(bareJid(account), {}, { isLeft: false })

async function replaceKeys(owner: string, keys: OmemoSnapshot, former: { isLeft: boolean }): Promise<void> {
  await resetWorker()
  const generation = currentGeneration()
  const step = async <T>(work: Promise<T>): Promise<T> => {
    const result = await work
    if (currentGeneration() !== generation) throw new Error('OMEMO restore was cancelled')
    return result
  }
  await runWorkerOperation(async () => {
    const inShell = hasShellStore()
    if (!inShell) await step(ownBrowserStores(owner))
    const stored = await step(everythingStored(owner)) // new keys are also the way out of broken ones
    await step(workerRequest({ op: 'loadSnapshot', snapshot: stored.reduce(withOpenedTexts, keys) }))
    await step(workerRequest({ op: 'ensureIdentity' }))
    const snapshot = noteReplacement(await step(workerRequest({ op: 'dumpSnapshot' })), stored, former)
    await step(workerRequest({ op: 'loadSnapshot', snapshot }))
    await step(commitSnapshot(owner, snapshot, inShell ? persistDurableNow : replaceStoredIdentity))
    markHydrated(owner, snapshot)
  })
}

/**
 * Keeps the keys of messages that were decrypted since the backup: a page without a local history reads them again at
 * every start.
 */
function withOpenedTexts(snapshot: OmemoSnapshot, { keycache, keycacheOrder }: OmemoSnapshot): OmemoSnapshot {
  if (!Array.isArray(keycacheOrder)) return snapshot
  const order = Array.isArray(snapshot.keycacheOrder) ? (snapshot.keycacheOrder as unknown[]) : []
  return {
    ...snapshot,
    keycache: { ...(snapshot.keycache as object | undefined), ...(keycache as object | undefined) },
    keycacheOrder: [...new Set([...order, ...keycacheOrder])],
  }
}

/** Bypasses the queue of ordinary saves: a write that fails here must not be repeated later. */
async function replaceStoredIdentity(account: string, snapshot: OmemoSnapshot): Promise<void> {
  dropPendingSnapshot()
  const sealed = await sealSnapshot(account, stampSnapshotSeq(account, snapshot))
  if (!sealed || !(await replaceBrowserIdentity(account, sealed))) throw new Error('OMEMO durable store is unavailable')
}
