import { log } from '@/core/log/logger'
import { nextTask } from '@/core/nextTask'
import { platformBridge } from '@/core/platform/bridgeTypes'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import {
  readDatabaseSnapshot,
  readLocalSnapshot,
  storedShellSeq,
  writeBrowserCopies,
  writeDatabaseSnapshot,
  writeLocalSnapshot,
  type StoreRead,
} from './browserStores'
import { hasReplaced, noteSetBack } from './restoreNote'
import { sealSnapshot, type SealedOmemoSnapshot } from './sealedSnapshot'
import { hasDeviceIdentity, sameIdentity, snapshotHasIdentity, snapshotSeq } from './snapshotFacts'
import { keepSpareCopies, noteShellIdentity } from './spareCopies'

/** Whether the shell keeps the keys. Without it they live in the browser's stores, which one window at a time may own. */
export function hasShellStore(): boolean {
  const bridge = platformBridge()
  return !!bridge?.omemoLoad && !!bridge.omemoSave
}

/**
 * The newest stored key state of an account; an empty one when none was ever stored. Throws when there are keys that
 * can't be read, since new ones in their place would lose the old for good.
 */
export async function loadDurableSnapshot(account: string): Promise<OmemoSnapshot> {
  const snapshot = await newestStored(account)
  const [seq, seqSaved] = [snapshotSeq(snapshot), storedShellSeq(account)]
  if (seq >= seqSaved || !snapshotHasIdentity(snapshot)) return snapshot
  // The shell lost its last save. Messages may have been sent with keys that this copy counts as unused.
  log.warn('omemo', 'stored keys are behind the last save – their sessions only read', { account, seq, seqSaved })
  const { withoutSendingChains } = await import('@/crypto/ratchet/withoutSendingChains')
  return noteSetBack(withoutSendingChains(snapshot))
}

async function newestStored(account: string): Promise<OmemoSnapshot> {
  const fromShell = await loadFromShell(account)
  const local = await readLocalSnapshot(account)
  if (fromShell) {
    noteShellIdentity(account, fromShell)
    const chosen = newerOf(account, fromShell, local.snapshot)
    await resealPlain(account, chosen, { local })
    return chosen
  }
  const database = await readDatabaseSnapshot(account)
  const chosen = chooseBrowserCopy(account, database, local)
  if (chosen) await resealPlain(account, chosen, { local, database })
  return chosen ?? {}
}

async function loadFromShell(account: string): Promise<OmemoSnapshot | null> {
  const bridge = platformBridge()
  if (!bridge?.omemoLoad) return null
  const answer = await bridge.omemoLoad(account).catch((error: unknown) => {
    log.error('omemo', 'omemoLoad failed', { account, error })
    throw new Error('OMEMO durable store is unavailable')
  })
  const { ok, snapshot, path, error } = answer
  if (ok !== true) {
    log.error('omemo', 'durable store refused', { account, error })
    throw new Error('OMEMO durable store needs recovery')
  }
  if (snapshot === null || snapshot === undefined) return null
  if (!snapshotHasIdentity(snapshot)) {
    log.error('omemo', 'durable store returned invalid state', { account })
    throw new Error('OMEMO durable store returned invalid state')
  }
  log.info('omemo', 'loaded durable file', { account, path, ...facts(snapshot) })
  return snapshot
}

const facts = (snapshot: OmemoSnapshot) => ({
  keys: Object.keys(snapshot).length,
  deviceId: snapshot.deviceId,
  needsDeviceId: !hasDeviceIdentity(snapshot),
})

function newerOf(account: string, fromShell: OmemoSnapshot, local: OmemoSnapshot | null): OmemoSnapshot {
  const [seqFile, seqLs] = [snapshotSeq(fromShell), snapshotSeq(local)]
  if (!local || !sameIdentity(fromShell, local) || seqLs <= seqFile) return fromShell
  log.warn('omemo', 'local snapshot newer than durable file – keeping it', { account, seqFile, seqLs })
  return local
}

/** All that this device holds, also where its stores contradict each other or the shell doesn't answer. */
export async function everythingStored(account: string): Promise<OmemoSnapshot[]> {
  const copies = [
    (await readLocalSnapshot(account)).snapshot,
    (await readDatabaseSnapshot(account)).snapshot,
    await loadFromShell(account).catch(() => null),
  ]
  return copies.filter((copy) => copy !== null)
}

function chooseBrowserCopy(account: string, database: StoreRead, local: StoreRead): OmemoSnapshot | null {
  let [idb, ls] = [database.snapshot, local.snapshot]
  // A killed browser forgets the last minute of local storage, also that a backup replaced the keys there.
  if (idb && ls && hasReplaced(idb, ls)) ls = null
  else if (idb && ls && hasReplaced(ls, idb)) idb = null
  if (idb && ls && !sameIdentity(idb, ls)) {
    log.error('omemo', 'browser snapshots contain different identities', { account })
    throw new Error('OMEMO browser snapshots conflict')
  }
  const [seqIdb, seqLs] = [snapshotSeq(idb), snapshotSeq(ls)]
  const chosen = idb && (!ls || seqIdb >= seqLs) ? idb : ls
  if (chosen) {
    const source = chosen === idb ? 'idb' : 'ls'
    log.info('omemo', 'loaded browser snapshot', { account, source, seqIdb, seqLs, ...facts(chosen) })
    return chosen
  }
  if (database.failed || local.failed) {
    const failures = { account, idbFailed: database.failed, lsFailed: local.failed }
    log.error('omemo', 'хранилище ключей не прочиталось – новый ключ НЕ чеканим', failures)
    throw new Error('OMEMO store is unreadable')
  }
  log.info('omemo', 'no prior OMEMO store - new identity will be created', { account })
  return null
}

/** Older versions stored the keys unencrypted; those copies are deleted as soon as they were read. */
async function resealPlain(
  account: string,
  snapshot: OmemoSnapshot,
  reads: { local: StoreRead; database?: StoreRead },
): Promise<void> {
  if (!reads.local.plain && !reads.database?.plain) return
  const sealed = await sealSnapshot(account, snapshot).catch((error: unknown) => {
    log.warn('omemo', 'plain snapshot could not be sealed', { account, error })
    return undefined
  })
  if (!sealed) return
  if (reads.local.plain) writeLocalSnapshot(account, sealed)
  if (reads.database?.plain) await writeDatabaseSnapshot(account, sealed)
}

let isRefusing = false

/** Whether the last save of the keys failed: nothing that needs new keys can be encrypted then. */
export const areKeysUnsaved = (): boolean => isRefusing

/** Stores a snapshot: in the shell when there is one, else in the browser, where one store is enough. */
export async function saveDurableSnapshot(
  account: string,
  snapshot: OmemoSnapshot,
  sealing: Promise<SealedOmemoSnapshot | undefined> | undefined,
): Promise<void> {
  const bridge = platformBridge()
  try {
    if (bridge?.omemoSave) {
      await nextTask() // the current task has just taken the snapshot from the worker
      const { ok, path, bytes } = await bridge.omemoSave(account, snapshot)
      if (ok !== true) throw new Error('OMEMO durable store rejected snapshot')
      log.debug('omemo', 'disk save ok', { path, bytes, deviceId: snapshot.deviceId })
      await keepSpareCopies(account, snapshot)
    } else if (!(await writeBrowserCopies(account, await sealing)))
      throw new Error('OMEMO has no writable durable store')
    isRefusing = false
  } catch (error) {
    isRefusing = true
    log.warn('omemo', 'omemoSave IPC failed', { account, error })
    throw new Error('OMEMO durable store is unavailable')
  }
}
