/*
 * Finds old notes in local storage, offers them by a mark kept for each account, and merges them
 * into the vault of an account that accepts. The sources are parsed anew for each question.
 * adoptLegacy holds two locks around moveIn, which flushes, merges, writes, waits for the database
 * and compares before it removes an old key.
 */
import { readItem, writeItem } from '@/core/storedItem'
import { mergeVaults } from '@/notes/store/mergeVaults'
import { flushVault } from '@/notes/store/noteSaver'
import { emptyVault, isStoredNote, type Note, serializeVault } from '@/notes/store/vaultFormat'
import {
  accountOf,
  acquireVaultWriter,
  NO_ACCOUNT,
  readCurrentVault,
  readVaultState,
  vaultOnDisk,
  vaultWriterLocks,
  type WriteStatus,
  writeVault,
} from '@/notes/store/vaultStore'

/* Earlier versions kept notes without an account. The first account that wants them takes them. */

const LEGACY_KEYS = ['tremzor.zozazud.notes', 'tremzor.atlas.notes']
const ADOPTION_LOCK = 'tremzor.zozazud.legacy-adoption'
const declinedKey = (account: string) => `tremzor.zozazud.legacyNo:${accountOf(account)}`

/**
 * raw is the text as it was read: moveIn removes a key only if it still holds the same text, so
 * notes written there meanwhile stay.
 */
interface LegacySource {
  key: string
  raw: string
  notes: readonly Note[]
}

const liveNotes = (notes: readonly Note[]) => ({ v: 1 as const, notes, trash: [] })

/**
 * One entry that isn't a stored note rejects the whole list, so a key isn't removed after only a
 * part of it was taken. An absent key parses as null and fails the array check; broken JSON and
 * unreadable storage end in the catch.
 */
function readSource(key: string): LegacySource | undefined {
  try {
    const raw = localStorage.getItem(key)
    const notes: unknown = JSON.parse(raw ?? 'null')
    if (raw === null || !Array.isArray(notes) || !notes.every(isStoredNote)) return undefined
    return { key, raw, notes: mergeVaults(emptyVault(), liveNotes(notes)).notes }
  } catch {
    return undefined
  }
}

const legacySources = (): LegacySource[] => LEGACY_KEYS.map(readSource).filter((source) => source !== undefined)

export const legacyNotes = (): readonly Note[] =>
  legacySources().reduce((vault, { notes }) => mergeVaults(vault, liveNotes(notes)), emptyVault()).notes

const hasDeclined = (account: string) => readItem(declinedKey(account)) === '1'

/**
 * The two questions below differ only in declined, so they can't both be true for the same mark.
 * Without an account or without old notes both are false.
 */
const isOffered = (account: string, declined: boolean): boolean =>
  accountOf(account) !== NO_ACCOUNT && hasDeclined(account) === declined && legacyNotes().length > 0

/** Whether to ask this account if the old notes are its own. */
export const legacyQuestion = (account: string): boolean => isOffered(account, false)
export const legacyDeclined = (account: string): boolean => isOffered(account, true)

/** Where nothing can be stored, the question comes again. */
export const declineLegacy = (account: string): void => void writeItem(declinedKey(account), '1')
export const reaskLegacy = (account: string): void => void writeItem(declinedKey(account), null)

/** Moves the old notes into the account's. They go only once they are surely there. */
export async function adoptLegacy(account: string, stillValid = (): boolean => true): Promise<WriteStatus> {
  if (accountOf(account) === NO_ACCOUNT) return 'ok'
  const writer = await acquireVaultWriter(account)
  if (writer.status !== 'ready') return writer.status === 'busy' ? 'busy' : 'error'
  try {
    // Asked again after each lock, because the screen or the account may have changed during the
    // wait.
    if (!stillValid()) return 'error'
    // The writer lease covers one account, while this name is the same for all: two accounts can't
    // move the same old notes at once.
    const adoption = await vaultWriterLocks.acquire(ADOPTION_LOCK)
    if (adoption.status !== 'ready') return adoption.status === 'busy' ? 'busy' : 'error'
    try {
      // The await matters: without it, finally would release the lock while moveIn is still at
      // work.
      return stillValid() ? await moveIn(account) : 'error'
    } finally {
      adoption.release()
    }
  } finally {
    writer.release()
  }
}

async function moveIn(account: string): Promise<WriteStatus> {
  // Edits that still wait are written first, so the merge starts from a vault that has them.
  const flushed = flushVault(account)
  if (flushed !== 'ok') return flushed
  const { status } = readVaultState(account)
  if (status !== 'ok' && status !== 'missing') return 'error'
  const sources = legacySources()
  if (sources.length === 0) return 'ok'
  const merged = sources.reduce((vault, { notes }) => mergeVaults(vault, liveNotes(notes)), readCurrentVault(account))
  const written = writeVault(account, merged)
  if (written !== 'ok') return written
  // writeVault's 'ok' comes before the database is done; the old copies must outlast this wait, or
  // a failure could lose the notes.
  const stored = await vaultOnDisk(account)
  if (stored !== 'ok') return stored
  // The vault may have changed during the wait. Unless it is exactly the merged one, the old keys
  // stay.
  if (serializeVault(readCurrentVault(account)) !== serializeVault(merged)) return 'error'
  // What can't be removed is offered again, and then merged without a second copy.
  for (const { key, raw } of sources) if (readItem(key) === raw) writeItem(key, null)
  return 'ok'
}
