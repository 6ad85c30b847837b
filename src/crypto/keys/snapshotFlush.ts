import { log } from '@/core/log/logger'
import { platformBridge } from '@/core/platform/bridgeTypes'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { storedLocalSeq, storedShellSeq, writeLocalSnapshot } from './browserStores'
import { sealSnapshot, type SealedOmemoSnapshot } from './sealedSnapshot'
import { snapshotHasIdentity, snapshotSeq } from './snapshotFacts'
import { saveDurableSnapshot } from './snapshotStores'
import { writeSpareCopies } from './spareCopies'

const SNAPSHOT_FLUSH_DELAY_MS = 400
const SNAPSHOT_FLUSH_MAX_WAIT_MS = 3000

interface PendingSnapshot {
  account: string
  snapshot: OmemoSnapshot
  /**
   * Encrypted ahead of time, so that the page's last moment finds a copy ready; with a shell, only once that has
   * refused.
   */
  sealing?: Promise<SealedOmemoSnapshot | undefined>
  sealed?: SealedOmemoSnapshot
}

/** One slot for all accounts: only the newest snapshot matters. */
let pendingSnapshot: PendingSnapshot | undefined
let firstChangeAt: number | undefined
let flushTimer: ReturnType<typeof setTimeout> | undefined
let runningSave: Promise<void> | undefined
let exitHooksInstalled = false
const lastSeqOf = new Map<string, number>()

/** Numbers a snapshot higher than every copy that was saved before it, so that the newest one wins on the next load. */
export function stampSnapshotSeq(account: string, snapshot: OmemoSnapshot): OmemoSnapshot {
  const last = lastSeqOf.get(account) ?? Math.max(storedLocalSeq(account), storedShellSeq(account))
  const seq = Math.max(last, snapshotSeq(snapshot)) + 1
  lastSeqOf.set(account, seq)
  return { ...snapshot, __seq: seq }
}

function queueSnapshot(account: string, snapshot: OmemoSnapshot, { seal }: { seal: boolean }): void {
  const queued: PendingSnapshot = { account, snapshot: stampSnapshotSeq(account, snapshot) }
  if (seal)
    queued.sealing = sealSnapshot(account, queued.snapshot).then(
      (sealed) => (queued.sealed = sealed),
      (error: unknown) => {
        log.warn('omemo', 'snapshot could not be sealed', { account, error })
        return undefined
      },
    )
  pendingSnapshot = queued
  firstChangeAt ??= Date.now()
}

/** Queues a snapshot to be saved soon, in place of an older one that still waits. */
function persistDurable(account: string, snapshot: OmemoSnapshot): void {
  if (!snapshotHasIdentity(snapshot)) {
    log.warn('omemo', 'refuse persist - missing identityKeyPair', { account, keys: Object.keys(snapshot).length })
    throw new Error('OMEMO snapshot is missing a valid identity')
  }
  installExitHooks()
  queueSnapshot(account, snapshot, { seal: !platformBridge()?.omemoSave })
  clearTimeout(flushTimer)
  const maxWait = firstChangeAt! + SNAPSHOT_FLUSH_MAX_WAIT_MS - Date.now()
  flushTimer = setTimeout(
    () => void savePending().catch((error: unknown) => log.error('omemo', 'scheduled snapshot flush failed', error)),
    Math.max(0, Math.min(SNAPSHOT_FLUSH_DELAY_MS, maxWait)),
  )
}

/** Settles when the snapshot is saved. */
export async function persistDurableNow(account: string, snapshot: OmemoSnapshot): Promise<void> {
  persistDurable(account, snapshot)
  await savePending()
}

/** Brings every store up to date, the spare copies beside a shell too. */
export async function flushOmemoNow(): Promise<void> {
  await savePending()
  await writeSpareCopies()
}

/** Saves what waits, if anything. One save runs at a time; a failed one stays queued unless a newer snapshot came. */
async function savePending(): Promise<void> {
  clearTimeout(flushTimer)
  while (runningSave) await runningSave.catch(() => {})
  const saving = pendingSnapshot
  if (!saving) return
  pendingSnapshot = undefined
  firstChangeAt = undefined
  runningSave = saveDurableSnapshot(saving.account, saving.snapshot, saving.sealing)
  try {
    await runningSave
  } catch (error) {
    if (!pendingSnapshot) queueSnapshot(saving.account, saving.snapshot, { seal: true })
    throw error
  } finally {
    runningSave = undefined
  }
}

/** Gives a queued snapshot up, because other keys take its place. */
export function dropPendingSnapshot(): void {
  clearTimeout(flushTimer)
  pendingSnapshot = undefined
  firstChangeAt = undefined
}

/** The page is closing: only what is written synchronously survives. */
function emergencySnapshotWrite(): void {
  const pending = pendingSnapshot
  if (!pending) return
  if (pending.sealed && writeLocalSnapshot(pending.account, pending.sealed)) pendingSnapshot = undefined
  else log.warn('omemo', 'аварийная запись снимка не удалась', { account: pending.account })
}

function installExitHooks(): void {
  if (exitHooksInstalled || typeof window === 'undefined') return
  exitHooksInstalled = true
  window.addEventListener('pagehide', emergencySnapshotWrite)
  window.addEventListener('beforeunload', emergencySnapshotWrite)
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState !== 'hidden') return
    flushOmemoNow().catch((error: unknown) => log.error('omemo', 'visibility snapshot flush failed', error))
  })
}
