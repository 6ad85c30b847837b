import { log } from '@/core/log/logger'
import { nextTask } from '@/core/nextTask'
import { parseItem, readItem, writeItem } from '@/core/storedItem'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { hasDatabase, readFromDatabase, writeToDatabase } from './omemoDatabase'
import { isSealed, openSnapshot, sealedFromText, sealedToText, type SealedOmemoSnapshot } from './sealedSnapshot'
import { snapshotHasIdentity, snapshotSeq } from './snapshotFacts'

export interface StoreRead {
  snapshot: OmemoSnapshot | null
  /** Something is stored that could not be read, so the account may have keys that we don't see. */
  failed: boolean
  /** The value was stored in the older, unencrypted form. */
  plain: boolean
}

const NOTHING: StoreRead = { snapshot: null, failed: false, plain: false }
const UNREADABLE: StoreRead = { snapshot: null, failed: true, plain: false }

const localKey = (account: string): string => `tremzorchat-omemo:${account}`
const shellSeqKey = (account: string): string => `tremzorchat-omemo-seq:${account}`

async function openValue(account: string, value: unknown): Promise<StoreRead> {
  const plain = !isSealed(value)
  const snapshot = plain ? value : await openSnapshot(account, value)
  if (snapshot === undefined) {
    // Without its key the copy is worthless. Counted as unreadable, it would lock the account out of this browser for
    // good.
    log.warn('omemo', 'the browser lost the key of its snapshot', { account })
    return NOTHING
  }
  return snapshotHasIdentity(snapshot) ? { snapshot, failed: false, plain } : UNREADABLE
}

export async function readLocalSnapshot(account: string): Promise<StoreRead> {
  if (typeof localStorage === 'undefined') return NOTHING
  let text: string | null
  try {
    text = localStorage.getItem(localKey(account))
  } catch (error) {
    log.error('omemo', 'LS read failed', { account, error })
    return UNREADABLE
  }
  if (text === null) return NOTHING
  try {
    return await openValue(account, sealedFromText(text))
  } catch (error) {
    log.error('omemo', 'LS snapshot is not readable JSON', { account, error })
    return UNREADABLE
  }
}

export async function readDatabaseSnapshot(account: string): Promise<StoreRead> {
  if (!hasDatabase()) return NOTHING
  try {
    const value = await readFromDatabase('snap', account)
    return value === undefined || value === null ? NOTHING : await openValue(account, value)
  } catch (error) {
    log.error('omemo', error instanceof Error ? error.message : 'IDB read failed', { account })
    return UNREADABLE
  }
}

/** The sequence number of the local copy, without opening it. */
export function storedLocalSeq(account: string): number {
  const value = parseItem(localKey(account)) as OmemoSnapshot | null | undefined
  return snapshotSeq(isSealed(value) ? { __seq: value.seq } : value)
}

/** The sequence number of the last snapshot that the shell took; 0 without a shell. */
export const storedShellSeq = (account: string): number =>
  snapshotSeq({ __seq: Number(readItem(shellSeqKey(account))) })

export const noteShellSeq = (account: string, seq: number): boolean => writeItem(shellSeqKey(account), String(seq))

/** Both writers answer whether the copy is stored now. */
export function writeLocalSnapshot(account: string, sealed: SealedOmemoSnapshot): boolean {
  try {
    localStorage.setItem(localKey(account), sealedToText(sealed))
    return true
  } catch (error) {
    log.warn('omemo', 'persist LS snapshot failed', { account, error })
    return false
  }
}

export async function writeDatabaseSnapshot(account: string, sealed: SealedOmemoSnapshot): Promise<boolean> {
  try {
    await writeToDatabase('snap', account, sealed)
    return true
  } catch (error) {
    log.warn('omemo', 'persist IDB snapshot failed', { account, error })
    return false
  }
}

/** Answers whether at least one of the stores has it. */
export async function writeBrowserCopies(account: string, sealed: SealedOmemoSnapshot | undefined): Promise<boolean> {
  if (!sealed) return false
  await nextTask() // the browser may have encrypted the snapshot in this task
  const inDatabase = writeDatabaseSnapshot(account, sealed) // runs while local storage is written
  const savedLocally = writeLocalSnapshot(account, sealed)
  return (await inDatabase) || savedLocally
}

/**
 * Replaces the stored identity; when the database refuses, the old keys stay. The two stores never hold different
 * identities. A browser that is killed soon after may bring the old local copy back: the new one notes which keys it
 * replaced.
 */
export async function replaceBrowserIdentity(account: string, sealed: SealedOmemoSnapshot): Promise<boolean> {
  const key = localKey(account)
  const oldCopy = localStorage.getItem(key)
  localStorage.removeItem(key)
  if (!(await writeDatabaseSnapshot(account, sealed))) {
    if (oldCopy !== null) localStorage.setItem(key, oldCopy)
    return false
  }
  writeLocalSnapshot(account, sealed)
  return true
}
