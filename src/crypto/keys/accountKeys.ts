import { decisionsRestored } from '@/core/decisionCopy'
import { log } from '@/core/log/logger'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { shellKeepsHistory } from '@/crypto/recovery/authorizations'
import { OmemoBrowserLock } from './browserLock'
import { keepTextKeys } from './oldTextKeys'
import { knowingSentTextsFromNow, type RestoreNote, restoreNoteOf, sentTextsKnownSince } from './restoreNote'
import { hasDeviceIdentity } from './snapshotFacts'
import { flushOmemoNow, persistDurableNow } from './snapshotFlush'
import { hasShellStore, loadDurableSnapshot } from './snapshotStores'
import {
  checkOperation,
  currentGeneration,
  isOperationCurrent,
  isWorkerDead,
  killWorker,
  queuedOperations,
  workerRequest,
} from './workerClient'

/** Whose keys the worker holds, and the worker generation that loaded them. */
let hydrated: { account: string; generation: number; restored?: RestoreNote; sentSince?: number } | undefined
let accountDrain: Promise<void> = Promise.resolve()
const browserLock = new OmemoBrowserLock()

export const isHydratedFor = (account: string): boolean =>
  hydrated?.account === account && hydrated.generation === currentGeneration()

export function markHydrated(account: string, snapshot: OmemoSnapshot): void {
  hydrated = {
    account,
    generation: currentGeneration(),
    restored: restoreNoteOf(snapshot),
    sentSince: sentTextsKnownSince(snapshot),
  }
}

/** What a restored backup left to do for the keys in the worker. */
export const unfinishedRestore = (account: string): RestoreNote | undefined =>
  isHydratedFor(account) && !hydrated?.restored?.done ? hydrated?.restored : undefined

export function forgetUnfinishedRestore(): void {
  if (hydrated?.restored) hydrated = { ...hydrated, restored: { ...hydrated.restored, done: true } }
}

/** Whether the keys came to this device in a file. */
export const areKeysFromFile = (account: string): boolean =>
  isHydratedFor(account) && hydrated?.restored?.fromFile === true

/** From when on this device has the key of every message that it sent; undefined while nobody knows. */
export const ownTextsKnownSince = (account: string): number | undefined =>
  isHydratedFor(account) ? hydrated?.sentSince : undefined

/** Without the shell's store, no other window may use the account's keys from here on. */
export const ownBrowserStores = (account: string): Promise<void> =>
  browserLock.acquire(account, globalThis.navigator?.locks)

/** Begins every operation: puts the account's stored keys into the worker unless they are there. */
export async function ensureWorkerAccount(account: string): Promise<void> {
  await accountDrain.catch(() => {}) // its failure was logged, and what it left is queued to be saved again
  checkOperation()
  const inShell = hasShellStore()
  const isLocked = () => browserLock.currentAccount() === account
  if (isHydratedFor(account) && (inShell || isLocked())) return

  hydrated = undefined
  if (inShell) await browserLock.release()
  else if (!isLocked()) {
    await flushOmemoNow()
    checkOperation()
    await ownBrowserStores(account)
  }
  checkOperation()
  const stored = await loadDurableSnapshot(account)
  checkOperation()
  const isUsed = hasDeviceIdentity(stored)
  const snapshot = isUsed && sentTextsKnownSince(stored) === undefined ? knowingSentTextsFromNow(stored) : stored
  if (isUsed) await persistDurableNow(account, snapshot)
  checkOperation()
  // Keys wait for the decisions: nothing may be encrypted for somebody whom the user refused before a crash.
  await decisionsRestored()
  checkOperation()
  await workerRequest({ op: 'loadSnapshot', snapshot })
  checkOperation()
  markHydrated(account, snapshot)
  keepTexts(account, snapshot)
  log.marker('OMEMO_HYDRATED', {
    account,
    keys: Object.keys(snapshot).length,
    hasId: hasDeviceIdentity(snapshot),
    deviceId: snapshot.deviceId ?? null,
  })
}

/**
 * Saves the worker's new state before its results are used. When that fails the worker is killed, so that a state that
 * was never stored doesn't live on in its memory.
 */
export async function commitSnapshot(
  account: string,
  snapshot: OmemoSnapshot,
  save: (account: string, snapshot: OmemoSnapshot) => Promise<void> = persistDurableNow,
): Promise<void> {
  checkOperation()
  try {
    await save(account, snapshot)
  } catch (error) {
    if (isOperationCurrent()) killWorker(new Error('OMEMO ratchet commit failed'))
    throw error
  }
  checkOperation()
}

export async function commitWorkerDump(account: string): Promise<void> {
  const snapshot = await workerRequest({ op: 'dumpSnapshot' })
  await commitSnapshot(account, snapshot)
  if (performance.now() - textsKeptAt > TEXTS_KEPT_EVERY_MS) keepTexts(account, snapshot)
}

/** A page can be open for months, and after weeks away it reads thousands of a group's texts within minutes. */
const TEXTS_KEPT_EVERY_MS = 60_000
let textsKeptAt = -Infinity

function keepTexts(account: string, snapshot: OmemoSnapshot): void {
  textsKeptAt = performance.now()
  if (shellKeepsHistory()) return
  keepTextKeys(account, snapshot).catch((error: unknown) => log.warn('omemo', 'old text keys not kept', error))
}

/** The generation that the last reset began. */
let lastReset = -1

/**
 * Called after a failed operation: resets a worker that died of it. One that was ended on purpose may make room for a
 * backup's keys, which a second reset would cancel.
 */
export function resetDeadWorker(): void {
  if (isWorkerDead() && currentGeneration() !== lastReset) void resetWorker()
}

/** Ends the worker; settles when its last operations have ended, everything is saved and other windows may take over. */
export function resetWorker(): Promise<void> {
  killWorker(new Error('OMEMO worker reset'))
  lastReset = currentGeneration()
  const operations = queuedOperations()
  accountDrain = accountDrain
    .catch(() => {})
    .then(() => operations)
    .then(flushOmemoNow)
    .then(() => browserLock.release())
  accountDrain.catch((error: unknown) => log.error('omemo', 'account ownership drain failed', error))
  return accountDrain
}
